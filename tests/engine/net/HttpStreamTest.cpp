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

/// Reads a whole response in small pieces. Returns for example "206 length 3 from 7: 789." for status 206 and
/// the 3 bytes that begin at position 7. If the response is incomplete, "failed" and the status of the error
/// take the place of the full stop.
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

/// All paths that begin with /file have the body "0123456789".
class HttpStreamTest : public NetTest {
protected:
    HttpStreamTest() {
        server.Route("GET", "/file*", [](const Request&, Reply reply) { reply.Send("0123456789"); });
    }
};

TEST_F(HttpStreamTest, ReportsStatusLengthAndPositionAndWhetherTheBodyIsComplete) {
    server.Route("GET", "/chunks", [](const Request&, Reply reply) {
        reply.Write("01234");
        reply.Write("56789");
        reply.End();
    });
    const struct {
        const char* path;
        const char* method;
        uint64_t from;  // the first byte that is requested
        Fault fault;
        std::string result;
    } cases[] = {
        {"/file/whole", "GET", 0, {}, "200 length 10 from 0: 0123456789."},
        {"/file/head", "HEAD", 0, {}, "200 length 10 from 0: ."},
        {"/file/rest", "GET", 7, {}, "206 length 3 from 7: 789."},
        // Sent in chunks, so its length isn't known before the end.
        {"/chunks", "GET", 0, {}, "200 length ? from 0: 0123456789."},
        {"/file/moved", "GET", 7, {.redirect = "/file/elsewhere"}, "206 length 3 from 7: 789."},
        // The server ignores the requested position, or sends from another one.
        {"/file/rangeless", "GET", 7, {.ignoreRange = true}, "200 length 10 from 0: 0123456789."},
        {"/file/shifted", "GET", 7, {.shiftRange = -2}, "206 length 5 from 5: 56789."},
        // Error pages: the position is beyond the end, or the server has failed.
        {"/file/past", "GET", 10, {}, "failed 416"},
        {"/file/broken", "GET", 0, {.status = 500}, "failed 500"},
        // The body ends too early: it's cut off, or 2 bytes shorter than announced.
        {"/file/cut", "GET", 0, {.cutAfter = 5}, "200 length 10 from 0: 01234failed 200"},
        {"/file/liar", "GET", 0, {.lengthError = 2}, "200 length 12 from 0: 0123456789failed 200"},
        // Nothing more comes before the timeout.
        {"/file/silent", "GET", 0, {.silent = true}, "failed 0"},
        {"/file/stalls", "GET", 0, {.stallAfter = 5}, "200 length 10 from 0: 01234failed 200"},
    };
    for (const auto& expected : cases) {
        server.AddFault(expected.path, expected.fault);
        HttpCall call{.method = expected.method, .url = server.Url(expected.path)};
        if (expected.from > 0) call.SetRange(expected.from);
        const bool fallsSilent = expected.fault.silent || expected.fault.stallAfter;
        EXPECT_EQ(Download(call, fallsSilent ? 400ms : 1min), expected.result) << expected.path;
    }
}

TEST_F(HttpStreamTest, SlowReaderGetsTheWholeBody) {
    const std::string body(16'000'000, 'x');
    server.Route("GET", "/large", [&](const Request&, Reply reply) { reply.Send(body); });
    HttpStream stream(5s);
    stream.Open({.url = server.Url("/large")});
    std::this_thread::sleep_for(30ms);  // more arrives than the stream can buffer

    uint64_t received = 0;
    std::vector<char> piece(4096);
    while (const size_t count = stream.Read(piece.data(), piece.size())) received += count;
    EXPECT_EQ(received, body.size());
}

TEST_F(HttpStreamTest, AbortEndsTheWaitOfAnotherThread) {
    // The other thread waits for a response that never begins, or for the rest of a body after 5 bytes.
    for (const Fault& fault : {Fault{.silent = true}, Fault{.stallAfter = 5}}) {
        server.AddFault("/file", fault);
        const size_t earlierRequests = server.Requests().size();
        HttpStream stream(1h);
        std::future<bool> hasFailed = std::async(std::launch::async, [&] {
            try {
                stream.Open({.url = server.Url("/file")});
                char piece[5];
                while (stream.Read(piece, sizeof piece)) continue;
                return false;
            } catch (const NetworkError&) {
                return true;
            }
        });
        server.WaitForRequests(earlierRequests + 1);

        stream.Abort();

        EXPECT_TRUE(hasFailed.get());
        EXPECT_THROW(stream.Read(nullptr, 0), NetworkError);
        server.ClearFaults();
    }
}
