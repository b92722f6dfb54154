#include "engine/net/HttpStream.h"

#include <future>

#include "tests/engine/net/NetTest.h"

using engine::HttpCall;
using engine::HttpStream;
using engine::NetworkError;
using outside::Fault;
using outside::Reply;
using outside::Request;

namespace {

/// Reads a whole response in small pieces. Returns its status, length, offset and body, and whether it has
/// failed.
std::string Download(HttpCall call, std::chrono::milliseconds patience) {
    HttpStream stream(patience);
    std::string seen;
    try {
        stream.Open(std::move(call));
        seen = std::to_string(stream.Status()) + " length " +
               (stream.Length() ? std::to_string(*stream.Length()) : "?") + " from " +
               std::to_string(stream.Offset()) + ": ";
        char piece[4];
        while (const size_t count = stream.Read(piece, sizeof piece)) seen.append(piece, count);
        return seen + ".";
    } catch (const NetworkError& error) {
        return seen + "failed " + std::to_string(error.Status());
    }
}

}  // namespace

class HttpStreamTest : public NetTest {
protected:
    HttpStreamTest() {
        server.Route("GET", "/file*", [](const Request&, Reply reply) { reply.Send("0123456789"); });
    }
};

TEST_F(HttpStreamTest, TellsTheWholeTruthAboutABody) {
    server.Route("GET", "/chunks", [](const Request&, Reply reply) {
        reply.Write("01234");
        reply.Write("56789");
        reply.End();
    });
    const struct {
        const char* name;
        const char* method;
        uint64_t from;
        Fault fault;
        std::string seen;
    } cases[] = {
        {"/file/whole", "GET", 0, {}, "200 length 10 from 0: 0123456789."},
        {"/file/head", "HEAD", 0, {}, "200 length 10 from 0: ."},
        {"/file/rest", "GET", 7, {}, "206 length 3 from 7: 789."},
        {"/chunks", "GET", 0, {}, "200 length ? from 0: 0123456789."},
        {"/file/moved", "GET", 7, {.redirect = "/file/elsewhere"}, "206 length 3 from 7: 789."},
        {"/file/rangeless", "GET", 7, {.ignoreRange = true}, "200 length 10 from 0: 0123456789."},
        {"/file/shifted", "GET", 7, {.shiftRange = -2}, "206 length 5 from 5: 56789."},
        {"/file/past", "GET", 10, {}, "failed 416"},
        {"/file/broken", "GET", 0, {.status = 500}, "failed 500"},
        {"/file/cut", "GET", 0, {.cutAfter = 5}, "200 length 10 from 0: 01234failed 200"},
        {"/file/liar", "GET", 0, {.lengthError = 2}, "200 length 12 from 0: 0123456789failed 200"},
        {"/file/silent", "GET", 0, {.silent = true}, "failed 0"},
        {"/file/stalls", "GET", 0, {.stallAfter = 5}, "200 length 10 from 0: 01234failed 200"},
    };
    for (const auto& expected : cases) {
        server.AddFault(expected.name, expected.fault);
        HttpCall call{.method = expected.method, .url = server.Url(expected.name)};
        if (expected.from > 0) call.SetRange(expected.from);
        const bool fallsSilent = expected.fault.silent || expected.fault.stallAfter;
        EXPECT_EQ(Download(call, fallsSilent ? 400ms : 1min), expected.seen) << expected.name;
    }
}

TEST_F(HttpStreamTest, LosesNothingWhenItsReaderIsSlow) {
    const std::string body(16'000'000, 'x');
    server.Route("GET", "/large", [&](const Request&, Reply reply) { reply.Send(body); });
    HttpStream stream(5s);
    stream.Open({.url = server.Url("/large")});
    std::this_thread::sleep_for(30ms);  // more arrives than the stream can buffer
    uint64_t written = 0;
    std::vector<char> piece(4096);
    while (const size_t count = stream.Read(piece.data(), piece.size())) written += count;
    EXPECT_EQ(written, body.size());
}

TEST_F(HttpStreamTest, IsAbortedFromAnotherThread) {
    for (const bool inBody : {false, true}) {
        server.AddFault("/file", inBody ? Fault{.stallAfter = 5} : Fault{.silent = true});
        HttpStream stream(1h);
        std::future<bool> failed = std::async(std::launch::async, [&] {
            try {
                stream.Open({.url = server.Url("/file")});
                char piece[5];
                while (stream.Read(piece, sizeof piece)) continue;
                return false;
            } catch (const NetworkError&) {
                return true;
            }
        });
        server.WaitForRequests(inBody ? 2 : 1);
        stream.Abort();
        EXPECT_TRUE(failed.get());
        EXPECT_THROW(stream.Read(nullptr, 0), NetworkError);
        server.ClearFaults();
    }
}
