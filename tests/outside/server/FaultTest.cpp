#include "outside/server/routes/Routes.h"
#include "tests/outside/server/Fetch.h"

#include <gtest/gtest.h>

namespace outside {

using namespace std::chrono_literals;

namespace {

/// A fault, the range of bytes that the client asks for (empty: all), and what the client gets: libcurl's
/// result, the status, the body, and a part of the headers.
struct Case {
    const char* name;
    Fault fault;
    const char* range;
    CURLcode outcome;
    long status;
    std::string body;
    std::string header = "";
};

const Case kCases[] = {
    {"healthy", {}, "", CURLE_OK, 200, "0123456789", "Content-Length: 10"},
    {"late", {.late = 60ms}, "", CURLE_OK, 200, "0123456789"},
    {"silent", {.silent = true}, "", CURLE_OPERATION_TIMEDOUT, 0, ""},
    {"error page", {.status = 503}, "", CURLE_OK, 503, "simulated error\n"},
    {"redirect", {.redirect = "/elsewhere"}, "", CURLE_OK, 200, "elsewhere", "Location: /elsewhere"},
    {"cut", {.cutAfter = 3}, "", CURLE_PARTIAL_FILE, 200, "012"},
    {"cut before the body", {.cutAfter = 0}, "", CURLE_PARTIAL_FILE, 200, ""},
    {"stalled", {.stallAfter = 3}, "", CURLE_OPERATION_TIMEDOUT, 200, "012"},
    // `lengthError` changes the announced length. The client reads no more bytes than that.
    {"longer than told", {.lengthError = -4}, "", CURLE_OK, 200, "012345", "Content-Length: 6"},
    {"shorter than told",
     {.lengthError = 4},
     "",
     CURLE_PARTIAL_FILE,
     200,
     "0123456789",
     "Content-Length: 14"},
    // The lowest bit of each byte is wrong.
    {"other bytes", {.otherBytes = true}, "", CURLE_OK, 200, "1032547698"},
    {"range", {}, "3-6", CURLE_OK, 206, "3456", "Content-Range: bytes 3-6/10"},
    {"rest", {}, "7-", CURLE_OK, 206, "789", "Content-Range: bytes 7-9/10"},
    {"tail", {}, "-2", CURLE_OK, 206, "89", "Content-Range: bytes 8-9/10"},
    {"range beyond the end", {}, "10-", CURLE_OK, 416, "", "Content-Range: bytes */10"},
    {"range ignored", {.ignoreRange = true}, "3-6", CURLE_OK, 200, "0123456789", "Content-Length: 10"},
    {"range starts later", {.shiftRange = 2}, "3-6", CURLE_OK, 206, "56", "Content-Range: bytes 5-6/10"},
    // The range can't begin before the first byte.
    {"range starts earlier", {.shiftRange = -9}, "3-6", CURLE_OK, 206, "0123456", "bytes 0-6/10"},
    {"late and cut in a range", {.late = 60ms, .cutAfter = 1}, "3-", CURLE_PARTIAL_FILE, 206, "3"},
};

/// Fixture with a server that has no faults yet. Its path /digits responds with "0123456789".
class Faults : public testing::Test {
protected:
    Faults() {
        server.Route("GET", "/digits", [](const Request&, Reply reply) { reply.Send("0123456789"); });
        server.Route("GET", "/elsewhere", [](const Request&, Reply reply) { reply.Send("elsewhere"); });
        AddRoutes(server);
        server.Start();
    }

    LocalServer server;
};

}  // namespace

TEST_F(Faults, EachFaultChangesOneResponse) {
    for (bool secure : {false, true}) {
        std::string url = secure ? server.SecureUrl("/digits") : server.Url("/digits");
        Client client;
        for (Case test : kCases) {
            SCOPED_TRACE(std::string(test.name) + (secure ? " over TLS" : ""));
            test.fault.times = 1;
            server.AddFault("/digits", test.fault);

            // Don't wait long for a response that never comes.
            long timeoutInMilliseconds = test.outcome == CURLE_OPERATION_TIMEDOUT ? 150 : 5000;
            Response response = client.Fetch(url, {.range = test.range,
                                                   .authority = server.AuthorityFile(),
                                                   .milliseconds = timeoutInMilliseconds});

            // Newer versions of libcurl report this error if TLS ends without a closing message.
            if (secure && response.outcome == CURLE_RECV_ERROR) response.outcome = CURLE_PARTIAL_FILE;
            EXPECT_EQ(response.outcome, test.outcome) << curl_easy_strerror(response.outcome);
            EXPECT_EQ(response.status, test.status);
            EXPECT_EQ(response.body, test.body);
            EXPECT_NE(response.headers.find(test.header), std::string::npos) << response.headers;
            EXPECT_GE(response.seconds, std::chrono::duration<double>(test.fault.late).count());

            // The next request is answered as usual.
            EXPECT_EQ(client.Fetch(url, {.authority = server.AuthorityFile()}).body, "0123456789");
        }
    }
}

TEST_F(Faults, FaultsOfTheLongestMatchingPathComeFirstAndInOrder) {
    server.AddFault("/dig*", {.times = 2, .status = 500});
    server.AddFault("/dig*", {.times = 1, .status = 503});
    server.AddFault("*", {.status = 404});

    std::vector<long> statuses;
    for (int i = 0; i < 4; ++i) statuses.push_back(Fetch(server.Url("/digits")).status);
    EXPECT_EQ(statuses, (std::vector<long>{500, 500, 503, 404}));

    server.ClearFaults();
    EXPECT_EQ(Fetch(server.Url("/digits")).status, 200);
}

TEST_F(Faults, RequestsWithTheControlKeyAddAndRemoveFaults) {
    std::string control = server.Url("/control/faults");
    std::string key = "X-Control-Key: " + server.Options().controlKey;
    std::string fault = R"({"path": "*", "status": 418, "late": 1})";

    // Without the key, or with a misspelt field, nothing changes.
    EXPECT_EQ(Fetch(control, {.body = fault}).status, 403);
    EXPECT_EQ(Fetch(control, {.headers = {key}, .body = R"({"path": "*", "sttus": 418})"}).status, 400);
    EXPECT_EQ(Fetch(server.Url("/digits")).status, 200);

    EXPECT_EQ(Fetch(control, {.headers = {key}, .body = fault}).status, 200);
    EXPECT_EQ(Fetch(server.Url("/digits")).status, 418);

    EXPECT_EQ(Fetch(control, {.headers = {key}, .method = "DELETE"}).status, 200);
    EXPECT_EQ(Fetch(server.Url("/digits")).status, 200);
}

}  // namespace outside
