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

TEST(LocalServer, CertificateIsValidOnlyForItsHostsAndAuthority) {
    // Both servers run on localhost, or 127.0.0.1, but the second one's certificate is for another host.
    LocalServer server;
    LocalServer withOtherHost({.certificateHosts = {"elsewhere.test"}});
    for (LocalServer* one : {&server, &withOtherHost}) {
        one->Route("GET", "/", [](const Request& request, Reply reply) {
            reply.Send(request.secure ? "secure" : "plain");
        });
        one->Start();
    }
    EXPECT_EQ(Fetch(server.Url("/")).body, "plain");

    // The certificate is valid for the address and for the name.
    const std::string byName = "https://localhost:" + std::to_string(server.Options().securePort) + "/";
    EXPECT_EQ(Fetch(server.SecureUrl("/"), {.authority = server.AuthorityFile()}).body, "secure");
    EXPECT_EQ(Fetch(byName, {.authority = server.AuthorityFile()}).body, "secure");

    // The client knows no authority, or only another server's.
    EXPECT_EQ(Fetch(server.SecureUrl("/")).outcome, CURLE_PEER_FAILED_VERIFICATION);
    EXPECT_EQ(Fetch(server.SecureUrl("/"), {.authority = withOtherHost.AuthorityFile()}).outcome,
              CURLE_PEER_FAILED_VERIFICATION);

    EXPECT_EQ(Fetch(withOtherHost.SecureUrl("/"), {.authority = withOtherHost.AuthorityFile()}).outcome,
              CURLE_PEER_FAILED_VERIFICATION);
}

TEST(LocalServer, RequestsAreReadUpToTheSizeLimitAndRemembered) {
    LocalServer server;
    server.Route("POST", "/size", [](const Request& request, Reply reply) {
        reply.Send(std::to_string(request.body.size()));
    });
    server.Start();
    Client client;

    // The path and the parameters are encoded. There is no parameter z.
    EXPECT_EQ(client.Fetch(server.Url("/a%20b?x=1%262&y=%E6%B1%89+z")).status, 404);
    const Request first = server.WaitForRequests(1).at(0);
    EXPECT_EQ(first.target, "/a%20b?x=1%262&y=%E6%B1%89+z");
    EXPECT_EQ(first.path, "/a b");
    EXPECT_EQ(first.Query("x"), "1&2");
    EXPECT_EQ(first.Query("y"), "汉 z");
    EXPECT_EQ(first.Query("z"), "");

    // Before a large body, the client waits for the server's response "100 Continue", but at most one second.
    const std::string large(3 << 20, 'x');
    Response response = client.Fetch(server.Url("/size"), {.headers = {"X-Colour: red"}, .body = large});
    EXPECT_EQ(response.body, std::to_string(large.size()));
    EXPECT_EQ(response.newConnections, 0);
    EXPECT_LT(response.seconds, 0.9);
    const Request second = server.WaitForRequests(2).at(1);
    EXPECT_EQ(second.method, "POST");
    EXPECT_EQ(second.Header("x-colour"), "red");
    EXPECT_TRUE(second.body == large);

    // A body in pieces, without a known length
    response =
        client.Fetch(server.Url("/size"), {.headers = {"Transfer-Encoding: chunked"}, .body = "pieces"});
    EXPECT_EQ(response.body, "6");
    const std::vector<Request> all = server.WaitForRequests(3);
    ASSERT_EQ(all.size(), 3u);
    EXPECT_EQ(all[2].body, "pieces");

    const std::string tooLarge(17 << 20, 'x');
    EXPECT_NE(Fetch(server.Url("/size"), {.body = tooLarge}).outcome, CURLE_OK);
}

/// Sends the request twice on one connection, and returns the first response. Expects that the server has
/// left the connection open.
Response FetchAndExpectOpenConnection(const std::string& url, const FetchOptions& options = {}) {
    Client client;
    const Response response = client.Fetch(url, options);
    EXPECT_EQ(client.Fetch(url, options).newConnections, 0) << "the server must leave the connection open";
    return response;
}

TEST(LocalServer, HandlerCanRespondLater) {
    LocalServer server;
    server.Route("GET", "/later", [&](const Request&, Reply reply) {
        server.After(30ms, [reply] { reply.Status(201).Header("X-Mood", "calm").Send("late"); });
    });
    server.Start();

    const Response response = FetchAndExpectOpenConnection(server.Url("/later"));

    EXPECT_EQ(response.status, 201);
    EXPECT_EQ(response.body, "late");
    EXPECT_THAT(response.headers, HasSubstr("X-Mood: calm\r\n"));
}

TEST(LocalServer, HandlerCanRespondInPieces) {
    LocalServer server;
    server.Route("GET", "/pieces", [&](const Request&, Reply reply) {
        reply.Write("one ");
        server.After(30ms, [reply] { reply.Write("two"); });
        server.After(60ms, [reply] { reply.End(); });
    });
    server.Start();

    const Response response = FetchAndExpectOpenConnection(server.Url("/pieces"));

    EXPECT_EQ(response.body, "one two");
    EXPECT_THAT(response.headers, HasSubstr("chunked"));
    EXPECT_GE(response.seconds, 0.06);
}

TEST(LocalServer, ResponseInPiecesCanAnnounceItsLength) {
    LocalServer server;
    server.Route("GET", "/known", [](const Request&, Reply reply) {
        reply.Header("Content-Length", "4").Write("ab");
        reply.Write("cd");
        reply.End();
    });
    server.Start();
    EXPECT_EQ(FetchAndExpectOpenConnection(server.Url("/known")).body, "abcd");
    EXPECT_EQ(FetchAndExpectOpenConnection(server.Url("/known"), {.method = "HEAD"}).body, "");
}

TEST(LocalServer, HandlerWithoutAResponseCausesAnErrorPageOrEndsTheConnection) {
    LocalServer server;
    server.Route("GET", "/forgotten", [](const Request&, Reply) {});
    server.Route("GET", "/broken", [](const Request&, Reply) { throw std::runtime_error("no table"); });
    server.Route("GET", "/aborted", [](const Request&, Reply reply) { reply.Abort(); });
    server.Start();
    EXPECT_EQ(FetchAndExpectOpenConnection(server.Url("/forgotten")).status, 500);
    EXPECT_EQ(FetchAndExpectOpenConnection(server.Url("/broken")).body, "no table\n");
    EXPECT_EQ(Fetch(server.Url("/aborted")).outcome, CURLE_GOT_NOTHING);
}

TEST(LocalServer, HandlerLearnsThatItsClientHasGone) {
    LocalServer server;
    std::atomic<bool> hasLearned = false;
    // Sends a byte every 5 ms, until Write() returns that the client has gone.
    std::function<void(Reply)> sendForever = [&](Reply reply) {
        if (!reply.Write("x"))
            hasLearned = true;
        else
            server.After(5ms, [&sendForever, reply] { sendForever(reply); });
    };
    server.Route("GET", "/forever", [&](const Request&, Reply reply) { sendForever(reply); });
    server.Start();

    // The client gives up after 50 ms.
    EXPECT_EQ(Fetch(server.Url("/forever"), {.milliseconds = 50}).outcome, CURLE_OPERATION_TIMEDOUT);

    // Wait for up to 5 s.
    for (int i = 0; i < 1000 && (!hasLearned || server.OpenConnectionCount()); ++i)
        std::this_thread::sleep_for(5ms);
    EXPECT_TRUE(hasLearned);
    EXPECT_EQ(server.OpenConnectionCount(), 0u);
}

/// Adds a route that reads the request's body as JSON, and responds with "read" or "refused".
void AddJsonRoute(LocalServer& server) {
    server.Route("POST", "/json", [](const Request& request, Reply reply) {
        reply.Send(ParseJson(request.body, false).is_discarded() ? "refused" : "read");
    });
}

TEST(LocalServer, ExpensiveJsonIsRefusedQuickly) {
    LocalServer server;
    AddJsonRoute(server);
    server.Start();
    const auto repeat = [](const std::string& text, size_t times) {
        std::string all;
        while (times-- > 0) all += text;
        return all;
    };

    struct Case {
        const char* name;
        std::string text;
        const char* answer;
    };
    const Case cases[] = {
        {"just enough values", "[" + repeat("{},", limits::JsonValues / 2 - 2) + "0]", "read"},
        {"one long text that looks like many values", "[\"" + repeat("[{,\\\"", 1 << 20) + "\"]", "read"},
        {"too many values", "[" + repeat("{},", 1 << 20) + "0]", "refused"},
        {"too many nested lists", repeat("[", limits::JsonDepth + 1) + repeat("]", limits::JsonDepth + 1),
         "refused"},
    };
    for (const auto& [name, text, answer] : cases) {
        // Measure CPU time, because other programs may delay the response on a busy machine.
        const std::clock_t begin = std::clock();
        EXPECT_EQ(Fetch(server.Url("/json"), {.body = text}).body, answer) << name;
        EXPECT_LT(std::clock() - begin, 0.9 * CLOCKS_PER_SEC) << name;
    }
}

TEST(LocalServer, ManyUnfinishedRequestsAreClosedAndDelayNobody) {
    LocalServer server;
    AddJsonRoute(server);
    server.Start();

    // Each body lacks its last byte. Together, they have twice the size that the server keeps in memory.
    std::vector<boost::asio::ip::tcp::iostream> lines(limits::BufferedBytes / limits::Message * 2);
    for (auto& line : lines) {
        line.connect("127.0.0.1", std::to_string(server.Options().port));
        line << "POST /json HTTP/1.1\r\nContent-Length: " << limits::Message << "\r\n\r\n"
             << std::string(limits::Message - 1, ' ') << std::flush;
    }

    EXPECT_EQ(Fetch(server.Url("/json"), {.body = "1"}).body, "read");
    // Wait for up to 5 s until the server has closed half of them.
    for (int i = 0; i < 1000 && server.OpenConnectionCount() > lines.size() / 2; ++i)
        std::this_thread::sleep_for(5ms);
    EXPECT_LE(server.OpenConnectionCount(), lines.size() / 2);
}

/// Fixture with a folder "shown", which the server serves as /files, and a file "secret" beside it.
class ServedFolderTest : public testing::Test {
protected:
    ServedFolderTest() {
        std::filesystem::remove_all(folder);
        std::filesystem::create_directories(folder / "shown/deep");
        std::ofstream(folder / "secret") << "secret";
        std::ofstream(folder / "shown/deep/100% 中#1.txt") << "found";
        for (size_t i = 0; i < large.size(); ++i) large[i] = char(i * 7 / 3);
        std::ofstream(folder / "shown/large") << large;
        server.ServeFolder("/files", folder / "shown");
        server.Start();
    }
    ~ServedFolderTest() override { std::filesystem::remove_all(folder); }

    const std::filesystem::path folder =
        std::filesystem::temp_directory_path() / ("ostrel-server-files-" + std::to_string(getpid()));
    /// Content of the file "large": 5 MB.
    std::string large = std::string(5 << 20, '\0');
    LocalServer server;
};

TEST_F(ServedFolderTest, FileIsServedWholeOrInPart) {
    // The first file is called "100% 中#1.txt".
    EXPECT_EQ(Fetch(server.Url("/files/deep/100%25%20%E4%B8%AD%231.txt")).body, "found");
    EXPECT_TRUE(Fetch(server.Url("/files/large")).body == large);
    EXPECT_TRUE(Fetch(server.Url("/files/large"), {.range = "3000001-"}).body == large.substr(3000001));
    EXPECT_THAT(Fetch(server.Url("/files/large"), {.method = "HEAD"}).headers,
                HasSubstr("Content-Length: 5242880"));
}

TEST_F(ServedFolderTest, PathThatIsNoFileInTheFolderIsNotFound) {
    const std::pair<const char*, std::string> cases[] = {
        {"a file above the folder", "../secret"},
        {"the same with encoded dots", "%2e%2e/secret"},
        {"the same with an encoded slash", "deep/..%2f../secret"},
        {"the same after a null character", "deep%00/../../secret"},
        {"an absolute path", "/etc/passwd"},
        {"the folder itself", ""},
        {"a folder inside", "deep"},
        {"a missing file", "secret"},
        {"a file as if it were a folder", "large/"},
    };
    for (const auto& [name, path] : cases) EXPECT_EQ(Fetch(server.Url("/files/" + path)).status, 404) << name;
}

}  // namespace outside
