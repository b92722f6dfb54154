#include "engine/media/web/BrowserPipe.h"

#include <gmock/gmock.h>

#include <chrono>
#include <cstring>
#include <mutex>

#include "engine/base/Log.h"
#include "engine/media/web/Screencast.h"

using namespace engine;
using namespace std::chrono_literals;

namespace {

using Lines = std::vector<std::string>;

TEST(MessageCutter, FindsAllMessagesUpToItsLimitWhateverThePiecesAre) {
    // A page can make the browser send endless messages. MessageCutter drops messages that are longer than
    // its limit, here five bytes, but must find all others.
    const std::string stream("one\0\0two\0endless\0endlessly\0three\0rest", 37);

    // Pass the bytes on in pieces of different sizes. The last message, "rest", isn't complete.
    for (const size_t step : {1u, 2u, 5u, 7u, 12u, 37u}) {
        MessageCutter cutter(5);
        Lines found;
        for (size_t at = 0; at < stream.size(); at += step) {
            const size_t size = std::min(step, stream.size() - at);
            std::memcpy(cutter.PrepareBuffer(size), stream.data() + at, size);
            cutter.Add(size, [&](std::string_view message) { found.emplace_back(message); });
        }
        EXPECT_EQ(found, (Lines{"one", "", "two", "three"})) << "in pieces of " << step << " bytes";
    }
}

/// Runs a shell script instead of the browser. The script reads messages from file descriptor 3 and writes
/// to 4. Each message ends with a zero byte.
class BrowserPipeTest : public testing::Test {
protected:
    std::unique_ptr<BrowserPipe> Start(const std::string& script) {
        return std::make_unique<BrowserPipe>(Lines{"sh", "-c", script}, [this](std::string_view message) {
            std::lock_guard lock(m_mutex);
            m_messages.emplace_back(message);
        });
    }
    Lines Messages() {
        std::lock_guard lock(m_mutex);
        return m_messages;
    }
    template <typename Done>
    static bool Await(Done&& done) {
        for (const auto end = std::chrono::steady_clock::now() + 30s; !done();) {
            if (std::chrono::steady_clock::now() > end) return false;
            std::this_thread::sleep_for(1ms);
        }
        return true;
    }

private:
    std::mutex m_mutex;
    Lines m_messages;
};

TEST_F(BrowserPipeTest, LargeMessageArrivesWholeInBothDirections) {
    // The script sends back everything that it gets.
    const auto pipe = Start("cat <&3 >&4");
    const std::string large(3 << 20, 'x');
    pipe->Send("small");
    pipe->Send(large);

    ASSERT_TRUE(Await([&] { return Messages().size() == 2; }));
    EXPECT_EQ(Messages().front(), "small");
    EXPECT_TRUE(Messages().back() == large);
    EXPECT_FALSE(pipe->Ended());
}

TEST_F(BrowserPipeTest, MessageOf80MegabytesIsDroppedAndTheNextOneArrives) {
    const auto pipe =
        Start("{ head -c 80000000 /dev/zero | tr '\\0' x; printf '\\0after\\0'; } >&4; sleep 100");

    ASSERT_TRUE(Await([&] { return !Messages().empty(); }));
    EXPECT_EQ(Messages(), Lines{"after"});
    EXPECT_FALSE(pipe->Ended());
}

TEST_F(BrowserPipeTest, SendingToABrowserThatHasExitedDoesNothing) {
    const auto gone = Start("exit");
    EXPECT_TRUE(Await([&] { return gone->Ended(); }));
    gone->Send("anybody?");
}

TEST_F(BrowserPipeTest, NeitherSendingNorClosingWaitsForABrowserThatReadsNothing) {
    // If one of them waited, this test would take 100 seconds.
    auto silent = Start("sleep 100");
    for (int i = 0; i < 100; ++i) silent->Send(std::string(1 << 20, 'x'));
    silent.reset();
}

TEST_F(BrowserPipeTest, MissingProgramIsAnError) {
    EXPECT_THROW(BrowserPipe({"no-such-browser"}, {}), std::runtime_error);
}

TEST(PictureMessage, OnlyACompleteMessageWithAPictureIsRead) {
    const std::string good =
        R"({"method":"Page.screencastFrame","params":{"data":"/9j/","metadata":{"timestamp":1.5},"sessionId":7},"sessionId":"AB"})";
    const auto read = PictureMessage::Read(good);
    ASSERT_TRUE(read);
    EXPECT_EQ(read->picture, "/9j/");
    EXPECT_EQ(read->session, "AB");
    EXPECT_EQ(read->cast, 7);

    // Another kind of message
    EXPECT_FALSE(PictureMessage::Read(R"({"method":"Page.loadEventFired","params":{}})"));

    // Cut off before the end of the last text
    for (size_t length = 0; length < good.size() - 4; ++length)
        EXPECT_FALSE(PictureMessage::Read(good.substr(0, length))) << "cut to " << length << " bytes";
}

TEST(Screencast, DamagedPicturesAreCountedButNotShown) {
    // Don't log the errors.
    const Logger::Sink sink = Logger::Shared().SetSink([](Severity, std::string_view) {});
    Screencast cast;
    Asset<Texture> picture;

    // Nothing, the start of a JPEG file, no Base64 text, and bytes that are no picture
    for (const char* damaged : {"", "/9j/", "!!!!", "AAAA"}) cast.Add({"AB", damaged, 1});
    EXPECT_FALSE(cast.UpdateTexture(picture));

    // The browser sends more pictures only if each one is acknowledged, even if it's damaged.
    EXPECT_EQ(cast.TakeArrived().count, 4);
    EXPECT_EQ(cast.TakeArrived().count, 0);

    Logger::Shared().SetSink(sink);
}

}  // namespace
