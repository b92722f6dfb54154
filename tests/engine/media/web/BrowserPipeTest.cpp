#include "engine/media/web/BrowserPipe.h"

#include <gmock/gmock.h>

#include <chrono>
#include <cstring>
#include <mutex>

#include "engine/media/web/Screencast.h"

using namespace engine;
using namespace std::chrono_literals;

namespace {

using Lines = std::vector<std::string>;

TEST(MessageCutter, OnlyTooLongMessagesAreDroppedHoweverTheStreamIsDivided) {
    // Each message ends with a zero byte. The last one, "rest", isn't complete.
    using namespace std::string_literals;
    const std::string stream = "one\0\0two\0endless\0endlessly\0three\0rest"s;

    for (const size_t pieceSize : {1u, 2u, 5u, 7u, 12u, 100u}) {
        MessageCutter cutter(/*longest=*/5);
        Lines found;
        for (size_t at = 0; at < stream.size(); at += pieceSize) {
            const size_t size = std::min(pieceSize, stream.size() - at);
            std::memcpy(cutter.PrepareBuffer(size), stream.data() + at, size);
            cutter.Add(size, [&](std::string_view message) { found.emplace_back(message); });
        }
        EXPECT_EQ(found, (Lines{"one", "", "two", "three"})) << "in pieces of " << pieceSize << " bytes";
    }
}

/// Runs a shell script instead of the browser. The script reads messages from file descriptor 3 and writes
/// to 4. Each message ends with a zero byte.
class BrowserPipeTest : public testing::Test {
protected:
    std::unique_ptr<BrowserPipe> StartScript(const std::string& script) {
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

TEST_F(BrowserPipeTest, MessagesOfAnySizeArriveWholeInBothDirections) {
    // The script sends back everything that it gets.
    const auto pipe = StartScript("cat <&3 >&4");
    const std::string large(3 << 20, 'x');
    pipe->Send("small");
    pipe->Send(large);

    ASSERT_TRUE(Await([&] { return Messages().size() == 2; }));
    EXPECT_EQ(Messages().front(), "small");
    EXPECT_TRUE(Messages().back() == large);
    EXPECT_FALSE(pipe->Ended());
}

TEST_F(BrowserPipeTest, MessageOf80MegabytesIsDroppedAndTheNextOneArrives) {
    // The first message consists of the letter x only, the second one is "after".
    const auto pipe =
        StartScript("{ head -c 80000000 /dev/zero | tr '\\0' x; printf '\\0after\\0'; } >&4; sleep 100");

    ASSERT_TRUE(Await([&] { return !Messages().empty(); }));
    EXPECT_EQ(Messages(), Lines{"after"});
    EXPECT_FALSE(pipe->Ended());
}

TEST_F(BrowserPipeTest, SendingToABrowserThatHasExitedDoesNothing) {
    const auto pipe = StartScript("exit");
    EXPECT_TRUE(Await([&] { return pipe->Ended(); }));
    pipe->Send("anybody?");
}

TEST_F(BrowserPipeTest, NeitherSendingNorClosingWaitsForABrowserThatReadsNothing) {
    const auto begin = std::chrono::steady_clock::now();
    auto pipe = StartScript("sleep 100");
    for (int i = 0; i < 100; ++i) pipe->Send(std::string(1 << 20, 'x'));
    pipe.reset();
    EXPECT_LT(std::chrono::steady_clock::now() - begin, 50s);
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

    // A message that was cut off before its last text, "AB"
    for (size_t length = 0; length < good.find("AB"); ++length)
        EXPECT_FALSE(PictureMessage::Read(good.substr(0, length))) << "cut to " << length << " bytes";
}

TEST(Screencast, DamagedPicturesAreAcknowledgedButNotShown) {
    Screencast cast;
    // Nothing, the start of a JPEG file, no Base64 text, and bytes that are no picture
    for (const char* damaged : {"", "/9j/", "!!!!", "AAAA"}) cast.Add({.picture = damaged});
    Asset<Texture> picture;
    EXPECT_FALSE(cast.UpdateTexture(picture));

    // The client acknowledges as many pictures as this function returns.
    EXPECT_EQ(cast.TakeArrived().count, 4);
    EXPECT_EQ(cast.TakeArrived().count, 0);
}

}  // namespace
