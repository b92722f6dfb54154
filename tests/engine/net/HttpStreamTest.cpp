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

/// Reads a whole response in small pieces. Returns for example "status 206, length 3, from 7: 789" for the 3
/// bytes that begin at position 7. If reading fails, " error 206" follows.
std::string Download(HttpCall call, std::chrono::milliseconds timeout) {
    HttpStream stream(timeout);
    std::string seen;
    try {
        stream.Open(std::move(call));
        seen = "status " + std::to_string(stream.Status()) + ", length " +
               (stream.Length() ? std::to_string(*stream.Length()) : "unknown") + ", from " +
               std::to_string(stream.Offset()) + ": ";
        char piece[4];
        while (const size_t count = stream.Read(piece, sizeof piece)) seen.append(piece, count);
        return seen;
    } catch (const NetworkError& error) {
        return seen + (seen.empty() ? "" : " ") + "error " + std::to_string(error.Status());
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
    // The whole body is "0123456789" at all paths.
    const struct {
        const char* path;
        const char* method;
        uint64_t from;  // the first byte that is requested
        Fault fault;
        std::string result;
    } cases[] = {
        {"/file/whole", "GET", 0, {}, "status 200, length 10, from 0: 0123456789"},
        {"/file/head", "HEAD", 0, {}, "status 200, length 10, from 0: "},
        {"/file/rest", "GET", 7, {}, "status 206, length 3, from 7: 789"},
        {"/chunks", "GET", 0, {}, "status 200, length unknown, from 0: 0123456789"},
        {"/file/moved", "GET", 7, {.redirect = "/file/new"}, "status 206, length 3, from 7: 789"},
        // The server ignores the requested position, or sends from another one.
        {"/file/all", "GET", 7, {.ignoreRange = true}, "status 200, length 10, from 0: 0123456789"},
        {"/file/shifted", "GET", 7, {.shiftRange = -2}, "status 206, length 5, from 5: 56789"},
        // The body ends too early: it's cut off, or 2 bytes shorter than announced.
        {"/file/cut", "GET", 0, {.cutAfter = 5}, "status 200, length 10, from 0: 01234 error 200"},
        {"/file/liar", "GET", 0, {.lengthError = 2}, "status 200, length 12, from 0: 0123456789 error 200"},
        // Error pages: the position is beyond the end, or the server has failed.
        {"/file/past", "GET", 10, {}, "error 416"},
        {"/file/broken", "GET", 0, {.status = 500}, "error 500"},
        // Nothing more comes before the timeout. The error is 0 if there was no response at all.
        {"/file/stalls", "GET", 0, {.stallAfter = 5}, "status 200, length 10, from 0: 01234 error 200"},
        {"/file/silent", "GET", 0, {.silent = true}, "error 0"},
    };
    for (const auto& expected : cases) {
        server.AddFault(expected.path, expected.fault);
        HttpCall call{.method = expected.method, .url = server.Url(expected.path)};
        if (expected.from > 0) call.SetRange(expected.from);
        const bool needsTimeout = expected.fault.silent || expected.fault.stallAfter;
        EXPECT_EQ(Download(call, /*timeout=*/needsTimeout ? 1s : 1min), expected.result) << expected.path;
    }
}

TEST_F(HttpStreamTest, SlowReaderGetsTheWholeBody) {
    const std::string body(16'000'000, 'x');
    server.Route("GET", "/large", [&](const Request&, Reply reply) { reply.Send(body); });
    HttpStream stream(/*timeout=*/5s);
    stream.Open({.url = server.Url("/large")});
    std::this_thread::sleep_for(30ms);  // more arrives than the stream can buffer

    uint64_t received = 0;
    std::vector<char> piece(4096);
    while (const size_t count = stream.Read(piece.data(), piece.size())) received += count;
    EXPECT_EQ(received, body.size());
}

TEST_F(HttpStreamTest, AbortEndsTheWaitOfAnotherThread) {
    // The other thread waits for a response that never begins, or for the rest of a body.
    server.AddFault("/file/silent", {.silent = true});
    server.AddFault("/file/stalls", {.stallAfter = 5});
    size_t requests = 0;
    for (const char* path : {"/file/silent", "/file/stalls"}) {
        HttpStream stream(/*timeout=*/1h);
        char piece[5];
        const auto download = [&] {
            stream.Open({.url = server.Url(path)});
            while (stream.Read(piece, sizeof piece)) continue;
        };
        const auto reader = std::async(std::launch::async, [&] { EXPECT_THROW(download(), NetworkError); });
        ++requests;
        server.WaitForRequests(requests);

        stream.Abort();

        reader.wait();
        EXPECT_THROW(stream.Read(piece, sizeof piece), NetworkError);  // later calls fail too
    }
}
