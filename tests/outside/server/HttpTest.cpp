#include "outside/server/Json.h"
#include "outside/server/LocalServer.h"
#include "tests/outside/server/Fetch.h"

#include <gmock/gmock.h>

#include <boost/asio/ip/tcp.hpp>

#include <unistd.h>

#include <atomic>
#include <ctime>
#include <fstream>
#include <thread>

namespace outside {

using namespace std::chrono_literals;
using testing::HasSubstr;

TEST(LocalServer, ItsCertificateHoldsForItsHostsAndItsAuthorityOnly) {
    LocalServer server;
    LocalServer elsewhere({.certificateHosts = {"elsewhere.test"}});
    for (LocalServer* one : {&server, &elsewhere}) {
        one->Route("GET", "/",
                   [](const Request& request, Reply reply) { reply.Send(request.secure ? "s" : "p"); });
        one->Start();
    }
    std::string localhost = "https://localhost:" + std::to_string(server.Options().securePort) + "/";

    EXPECT_EQ(Fetch(server.Url("/")).body, "p");
    EXPECT_EQ(Fetch(server.SecureUrl("/"), {.authority = server.AuthorityFile()}).body, "s");
    EXPECT_EQ(Fetch(localhost, {.authority = server.AuthorityFile()}).body, "s");
    EXPECT_EQ(Fetch(server.SecureUrl("/")).outcome, CURLE_PEER_FAILED_VERIFICATION);
    EXPECT_EQ(Fetch(server.SecureUrl("/"), {.authority = elsewhere.AuthorityFile()}).outcome,
              CURLE_PEER_FAILED_VERIFICATION);
    EXPECT_EQ(Fetch(elsewhere.SecureUrl("/"), {.authority = elsewhere.AuthorityFile()}).outcome,
              CURLE_PEER_FAILED_VERIFICATION);
}

TEST(LocalServer, RemembersAllRequestsInOrderAndKeepsTheConnection) {
    LocalServer server;
    server.Route("POST", "/big", [](const Request& request, Reply reply) {
        reply.Send(std::to_string(request.body.size()));
    });
    server.Start();
    Client client;
    EXPECT_EQ(client.Fetch(server.Url("/a%20b?x=1%262&y=%E6%B1%89+z")).status, 404);
    // Before the client sends a body of this size, it waits for the server's interim response "100 Continue".
    std::string big(3 << 20, 'x');
    Response response = client.Fetch(server.Url("/big"), {.headers = {"X-Colour: red"}, .body = big});
    EXPECT_EQ(response.body, std::to_string(big.size()));
    EXPECT_EQ(response.newConnections, 0);
    EXPECT_LT(response.seconds, 0.9) << "the client has waited in vain";
    response =
        client.Fetch(server.Url("/big"), {.headers = {"Transfer-Encoding: chunked"}, .body = "pieces"});
    EXPECT_EQ(response.body, "6");

    std::vector<Request> requests = server.WaitForRequests(3);
    ASSERT_EQ(requests.size(), 3u);
    EXPECT_EQ(requests[0].target, "/a%20b?x=1%262&y=%E6%B1%89+z");
    EXPECT_EQ(requests[0].path, "/a b");
    EXPECT_EQ(requests[0].Query("x") + requests[0].Query("y") + requests[0].Query("z"), "1&2汉 z");
    EXPECT_EQ(requests[1].method, "POST");
    EXPECT_EQ(requests[1].Header("x-colour"), "red");
    EXPECT_TRUE(requests[1].body == big);
    EXPECT_EQ(requests[2].body, "pieces");
    EXPECT_NE(Fetch(server.Url("/big"), {.body = std::string(17 << 20, 'x')}).outcome, CURLE_OK);
}

TEST(LocalServer, AHandlerMayAnswerLaterInPiecesBadlyOrNever) {
    LocalServer server;
    int next = 0;
    std::atomic<bool> refused = false;
    std::function<void(Reply)> count = [&](Reply reply) {
        if (next == 3) return reply.End();
        reply.Write(std::to_string(next++));
        server.After(20ms, [&count, reply] { count(reply); });
    };
    std::function<void(Reply)> forever = [&](Reply reply) {
        if (!reply.Write("x"))
            refused = true;
        else
            server.After(5ms, [&forever, reply] { forever(reply); });
    };
    server.Route("GET", "/later", [&](const Request&, Reply reply) {
        server.After(30ms, [reply] { reply.Status(201).Header("X-Mood", "calm").Send("late"); });
    });
    server.Route("GET", "/pieces", [&](const Request&, Reply reply) { count(reply); });
    server.Route("GET", "/known", [](const Request&, Reply reply) {
        reply.Header("Content-Length", "4").Write("ab");
        reply.Write("cd");
        reply.End();
    });
    server.Route("GET", "/forever", [&](const Request&, Reply reply) { forever(reply); });
    server.Route("GET", "/forgotten", [](const Request&, Reply) {});
    server.Route("GET", "/broken", [](const Request&, Reply) { throw std::runtime_error("no table"); });
    server.Route("GET", "/aborted", [](const Request&, Reply reply) { reply.Abort(); });
    server.Start();

    Client client;
    Response response = client.Fetch(server.Url("/later"));
    EXPECT_EQ(response.status, 201);
    EXPECT_EQ(response.body, "late");
    EXPECT_THAT(response.headers, HasSubstr("X-Mood: calm\r\n"));
    response = client.Fetch(server.Url("/pieces"));
    EXPECT_EQ(response.body, "012");
    EXPECT_THAT(response.headers, HasSubstr("chunked"));
    EXPECT_GE(response.seconds, 0.06);
    EXPECT_EQ(client.Fetch(server.Url("/known")).body, "abcd");
    EXPECT_EQ(client.Fetch(server.Url("/known"), {.method = "HEAD"}).body, "");
    EXPECT_EQ(client.Fetch(server.Url("/forgotten")).status, 500);
    EXPECT_EQ(client.Fetch(server.Url("/broken")).body, "no table\n");
    EXPECT_EQ(client.Fetch(server.Url("/later")).newConnections, 0) << "all of these leave it open";
    EXPECT_EQ(client.Fetch(server.Url("/aborted")).outcome, CURLE_GOT_NOTHING);

    EXPECT_EQ(client.Fetch(server.Url("/forever"), {.milliseconds = 50}).outcome, CURLE_OPERATION_TIMEDOUT);
    for (int i = 0; i < 1000 && (!refused || server.OpenConnectionCount()); ++i)
        std::this_thread::sleep_for(5ms);
    EXPECT_TRUE(refused) << "the handler still writes to a client that has gone";
    EXPECT_EQ(server.OpenConnectionCount(), 0u);
}

TEST(LocalServer, WhatCostsTooMuchIsRefusedAndHoldsNobodyUp) {
    LocalServer server;
    server.Route("POST", "/json", [](const Request& request, Reply reply) {
        reply.Send(ParseJson(request.body, false).is_discarded() ? "refused" : "read");
    });
    server.Start();
    const auto repeat = [](const std::string& text, size_t times) {
        std::string all;
        while (times-- > 0) all += text;
        return all;
    };
    const std::pair<std::string, const char*> cases[] = {
        {"[" + repeat("{},", limits::JsonValues / 2 - 2) + "0]", "read"},
        {"[\"" + repeat("[{,\\\"", 1 << 20) + "\"]", "read"},
        {"[" + repeat("{},", 1 << 20) + "0]", "refused"},
        {repeat("[", limits::JsonDepth + 1) + repeat("]", limits::JsonDepth + 1), "refused"}};
    for (const auto& [text, answer] : cases) {
        // Measure CPU time, because other programs may delay the response on a busy machine.
        const std::clock_t begin = std::clock();
        EXPECT_EQ(Fetch(server.Url("/json"), {.body = text}).body, answer) << text.substr(0, 20);
        EXPECT_LT(std::clock() - begin, 0.9 * CLOCKS_PER_SEC) << text.substr(0, 20);
    }

    // The server accepts each of these bodies, but not all of them at the same time.
    std::vector<boost::asio::ip::tcp::iostream> lines(limits::BufferedBytes / limits::Message * 2);
    for (auto& line : lines) {
        line.connect("127.0.0.1", std::to_string(server.Options().port));
        line << "POST /json HTTP/1.1\r\nContent-Length: " << limits::Message << "\r\n\r\n"
             << std::string(limits::Message - 1, ' ') << std::flush;
    }
    EXPECT_EQ(Fetch(server.Url("/json"), {.body = "1"}).body, "read");
    for (int i = 0; i < 1000 && server.OpenConnectionCount() > lines.size() / 2; ++i)
        std::this_thread::sleep_for(5ms);
    EXPECT_LE(server.OpenConnectionCount(), lines.size() / 2);
}

TEST(LocalServer, ServesTheFilesOfAFolderAndNoOthers) {
    auto folder =
        std::filesystem::temp_directory_path() / ("ostrel-server-files-" + std::to_string(getpid()));
    std::filesystem::remove_all(folder);
    std::filesystem::create_directories(folder / "shown/deep");
    std::ofstream(folder / "secret") << "secret";
    std::ofstream(folder / "shown/deep/100% 中#1.txt") << "found";
    std::string large(5 << 20, '\0');
    for (size_t i = 0; i < large.size(); ++i) large[i] = char(i * 7 / 3);
    std::ofstream(folder / "shown/large") << large;
    LocalServer server;
    server.ServeFolder("/files", folder / "shown");
    server.Start();

    EXPECT_EQ(Fetch(server.Url("/files/deep/100%25%20%E4%B8%AD%231.txt")).body, "found");
    EXPECT_TRUE(Fetch(server.Url("/files/large")).body == large);
    EXPECT_TRUE(Fetch(server.Url("/files/large"), {.range = "3000001-"}).body == large.substr(3000001));
    EXPECT_THAT(Fetch(server.Url("/files/large"), {.method = "HEAD"}).headers,
                HasSubstr("Content-Length: 5242880"));
    for (std::string path : {"../secret", "%2e%2e/secret", "deep/..%2f../secret", "/etc/passwd", "", "deep",
                             "secret", "large/", "deep%00/../../secret"}) {
        EXPECT_EQ(Fetch(server.Url("/files/" + path)).status, 404) << path;
    }
    std::filesystem::remove_all(folder);
}

}  // namespace outside
