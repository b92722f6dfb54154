#include "engine/net/HttpRequest.h"

#include <gmock/gmock.h>

#include <fstream>

#include "engine/base/Errors.h"
#include "engine/scene/Application.h"
#include "engine/scene/SceneObject.h"
#include "tests/engine/net/NetTest.h"

using engine::HttpAnswer;
using engine::HttpCall;
using engine::HttpHeaders;
using engine::HttpOutcome;
using engine::HttpRequest;
using outside::Fault;
using outside::Reply;
using outside::Request;

namespace {

HttpAnswer Ask(HttpCall call) { return HttpRequest::Send(std::move(call))->Wait(); }
HttpAnswer Get(std::string url) { return Ask({.url = std::move(url)}); }

/// Describes a response in one line: the outcome, the status and the body.
std::string Summary(const HttpAnswer& answer) {
    constexpr const char* names[] = {"none", "no connection", "http error", "success"};
    return names[static_cast<int>(answer.outcome)] + std::string(" ") + std::to_string(answer.status) +
           " \"" + answer.body + "\"";
}

}  // namespace

using HttpRequestTest = NetTest;

TEST_F(HttpRequestTest, TellsThreeOutcomesApart) {
    server.Route("GET", "/secret/*", [](const Request&, Reply reply) { reply.Send("Ostrel"); });
    server.Route("GET", "/secret/page", [](const Request&, Reply reply) { reply.Status(404).Send("gone"); });
    const auto given = [&](const std::string& path, const Fault& fault) {
        server.AddFault(path, fault);
        return server.Url(path);
    };
    const std::chrono::milliseconds plenty = 1min, little = 400ms;
    const struct {
        std::string url;
        std::chrono::milliseconds timeout;
        std::string outcome;
    } cases[] = {
        {server.Url("/secret/fine"), plenty, "success 200 \"Ostrel\""},
        {server.SecureUrl("/secret/fine"), plenty, "success 200 \"Ostrel\""},
        {server.Url("/secret/page"), plenty, "http error 404 \"gone\""},
        {given("/secret/silent", {.silent = true}), little, "no connection 0 \"\""},
        {given("/secret/stalls", {.stallAfter = 3}), little, "no connection 200 \"\""},
        {given("/secret/cut", {.cutAfter = 3}), plenty, "no connection 200 \"\""},
        {given("/secret/short", {.lengthError = 4}), plenty, "no connection 200 \"\""},
        {given("/secret/round", {.redirect = "/secret/round"}), plenty, "no connection 0 \"\""},
        {given("/secret/file", {.redirect = "file:///etc/hostname"}), plenty, "no connection 0 \"\""},
        {"http://127.0.0.1:1/secret", plenty, "no connection 0 \"\""},
        {"gopher://127.0.0.1/secret", plenty, "no connection 0 \"\""},
        {"/no/secret/file", plenty, "no connection 0 \"\""},
        {"", plenty, "no connection 0 \"\""},
    };
    for (const auto& expected : cases) {
        const HttpAnswer answer = Ask({.url = expected.url, .timeout = expected.timeout});
        EXPECT_EQ(Summary(answer), expected.outcome) << expected.url << ": " << answer.error;
        EXPECT_EQ(answer.error.empty(), answer.Succeeded()) << expected.url;
        EXPECT_THAT(answer.error, testing::Not(testing::HasSubstr("secret")));
    }
}

TEST_F(HttpRequestTest, SendsWhatTheCallSaysAndNothingElse) {
    server.Route("POST", "/form",
                 [](const Request&, Reply reply) { reply.Header("Set-Cookie", "kept=1").Send(""); });
    HttpCall form{.method = "POST", .url = server.Url("/form")};
    form.SetForm({{"b", "x y&"}, {"a", "天"}, {"b", "2+2"}});
    Ask(form);
    Ask({.method = "POST",
         .url = server.Url("/form?q=a b"),
         .headers = {{"X-Second", ""}, {"x-first", "1"}, {"X-SECOND", "2"}, {"X-Empty", ""}},
         .body = std::string("a\0b", 3)});

    const auto sent = server.WaitForRequests(2);
    EXPECT_EQ(sent[0].body, "b=2%2B2&a=%E5%A4%A9");
    EXPECT_EQ(sent[0].Header("Content-Type"), "application/x-www-form-urlencoded");
    EXPECT_EQ(sent[1].target, "/form?q=a%20b");
    EXPECT_EQ(sent[1].body, std::string("a\0b", 3));
    std::vector<std::pair<std::string, std::string>> headers = sent[1].headers;
    std::erase_if(headers,
                  [](const auto& header) { return header.first == "Host" || header.first == "Accept"; });
    using Headers = std::vector<std::pair<std::string, std::string>>;
    EXPECT_EQ(headers,
              (Headers{{"X-Second", "2"}, {"x-first", "1"}, {"X-Empty", ""}, {"Content-Length", "3"}}));
}

TEST_F(HttpRequestTest, RefusesTextsThatWouldChangeTheRequest) {
    EXPECT_THROW(HttpHeaders({{"Cookie", "id=1\r\nX-Other: 2"}}), engine::InvalidArgumentError);
    EXPECT_THROW(HttpHeaders({{"Cookie\nX-Other", "2"}}), engine::InvalidArgumentError);
    EXPECT_THROW(HttpHeaders({{"X-Other:", "2"}}), engine::InvalidArgumentError);
    EXPECT_THROW(Ask({.method = "GET / HTTP/1.1\r\n", .url = server.Url("/name")}),
                 engine::InvalidArgumentError);
    EXPECT_TRUE(server.Requests().empty());
}

TEST_F(HttpRequestTest, JoinsRepeatedHeadersOfTheAnswer) {
    // The blank in "set-cookie " makes the test server send two cookie headers. If the names were equal, the
    // second header would replace the first one.
    server.Route("GET", "/headers", [](const Request&, Reply reply) {
        reply.Header("X-One", "1")
            .Header("X Two", "2")
            .Header("Set-Cookie", "a=1")
            .Header("set-cookie ", "b=2")
            .Send("");
    });
    const HttpAnswer answer = Get(server.Url("/headers"));
    EXPECT_EQ(answer.headers["x-one"], "1");
    EXPECT_EQ(answer.headers["SET-COOKIE"], "a=1,b=2");
    EXPECT_EQ(answer.headers.Find("X Two"), nullptr);
}

TEST_F(HttpRequestTest, EndsIfTheAddressCheckFailsAtARedirect) {
    server.Route("GET", "/old", [](const Request&, Reply reply) { reply.Redirect("/new", 302); });
    const auto check = [](const std::string& address) {
        if (address.ends_with("/new")) throw std::runtime_error("out of tea");
        return true;
    };
    const auto request = HttpRequest::Send({.url = server.Url("/old")}, nullptr, check);
    EXPECT_EQ(request->Wait().outcome, HttpOutcome::NoConnection);
}

TEST_F(HttpRequestTest, LeavesSecretsBehindWhenItIsSentToAnotherHost) {
    outside::LocalServer other;
    other.Route("GET", "/end", [](const Request&, Reply reply) { reply.Send("end"); });
    other.Route("POST", "/end", [](const Request&, Reply reply) { reply.Send("end"); });
    other.Start();
    server.Route("POST", "/end", [](const Request&, Reply reply) { reply.Send("end"); });
    server.Route("GET", "/end", [](const Request&, Reply reply) { reply.Send("end"); });
    server.Route("POST", "/302",
                 [&](const Request&, Reply reply) { reply.Redirect(other.Url("/end"), 302); });
    server.Route("POST", "/307",
                 [&](const Request&, Reply reply) { reply.Redirect(other.Url("/end"), 307); });
    server.Route("POST", "/home", [&](const Request&, Reply reply) { reply.Redirect("/end", 307); });

    const auto follow = [&](const std::string& path, const outside::LocalServer& last) {
        const HttpCall call{.method = "POST",
                            .url = server.Url(path),
                            .headers = {{"Cookie", "a=1"},
                                        {"Authorization", "b"},
                                        {"X-Some-Signature", "c"},
                                        {"X-Plain", "d"},
                                        {"Content-Type", "e"}},
                            .body = "text"};
        EXPECT_EQ(Summary(Ask(call)), "success 200 \"end\"");
        const Request got = last.Requests().back();
        return got.method + " " + got.Header("Cookie") + got.Header("Authorization") +
               got.Header("X-Some-Signature") + got.Header("X-Plain") + got.Header("Content-Type") + " " +
               got.body;
    };
    EXPECT_EQ(follow("/302", other), "GET d ");
    EXPECT_EQ(follow("/307", other), "POST de text");
    EXPECT_EQ(follow("/home", server), "POST a=1bcde text");
}

TEST_F(HttpRequestTest, ChecksCertificates) {
    outside::LocalServer stranger({.certificateHosts = {"elsewhere.example"}});
    stranger.Start();
    EXPECT_EQ(Get(stranger.SecureUrl("/")).outcome, HttpOutcome::NoConnection) << "unknown authority";
    engine::Settings::Get().authority = stranger.AuthorityFile();
    EXPECT_EQ(Get(stranger.SecureUrl("/")).outcome, HttpOutcome::NoConnection)
        << "another host's certificate";
    EXPECT_TRUE(stranger.Requests().empty());

    // The system's certificate authorities are valid as well as the extra one.
    outside::LocalServer known;
    known.Start();
    setenv("SSL_CERT_FILE", known.AuthorityFile().c_str(), 1);
    engine::Settings::Get().authority = server.AuthorityFile();
    EXPECT_EQ(Get(known.SecureUrl("/")).status, 404);
    EXPECT_EQ(Get(server.SecureUrl("/name")).status, 200);
    unsetenv("SSL_CERT_FILE");
}

TEST_F(HttpRequestTest, ReadsFilesByTheirPlainPath) {
    const auto folder =
        std::filesystem::temp_directory_path() / ("net test #1 100%25 天" + std::to_string(getpid()));
    std::filesystem::create_directories(folder);
    const std::string path = folder / "a?b.txt";
    std::ofstream(path) << "Ostrel";

    EXPECT_EQ(Summary(Get(path)), "success 200 \"Ostrel\"");
    EXPECT_EQ(Summary(Get("file://" + path)), "success 200 \"Ostrel\"");
    std::filesystem::remove_all(folder);
}

TEST_F(HttpRequestTest, HandsOverChunksAsTheyCome) {
    // Send the second half of the response only after the client has got the first half.
    std::vector<Reply> open;
    server.Route("GET", "/halves", [&](const Request&, Reply reply) {
        reply.Write("one ");
        open.push_back(reply);
    });
    std::string got;
    const auto request = HttpRequest::Send({.url = server.Url("/halves")}, [&](std::string_view chunk) {
        got += chunk;
        server.Run([&] {
            if (got == "one ")
                open[0].Write("two");
            else
                open[0].End();
        });
    });
    EXPECT_EQ(Summary(request->Wait()), "success 200 \"\"");
    EXPECT_EQ(got, "one two");

    // A handler may destroy its own request.
    got.clear();
    std::shared_ptr<HttpRequest> dropped;
    dropped = HttpRequest::Send({.url = server.Url("/halves")}, [&](std::string_view chunk) {
        got += chunk;
        dropped.reset();
    });
    while (dropped && dropped->KeepWaiting()) std::this_thread::yield();
    EXPECT_EQ(got, "one ");
    server.Run([&] { open.clear(); });
}

TEST_F(HttpRequestTest, KeepsNoMoreThanTheCallerAllows) {
    const std::string large(300'000, 'x');
    server.Route("GET", "/large", [&](const Request&, Reply reply) { reply.Send(large); });
    const std::string url = server.Url("/large");
    const HttpAnswer refused = Ask({.url = url, .maxBytes = large.size() - 1});
    EXPECT_EQ(Summary(refused), "no connection 200 \"\"");
    EXPECT_EQ(refused.error, "The response is too large");
    EXPECT_EQ(Ask({.url = url, .maxBytes = large.size()}).body, large);
    // There is no limit if the caller takes the response in chunks.
    std::string got;
    HttpRequest::Send({.url = url, .maxBytes = 1}, [&](std::string_view chunk) { got += chunk; })->Wait();
    EXPECT_EQ(got, large);
}

TEST_F(HttpRequestTest, SharesConnectionsAndRunsManyAtOnce) {
    std::vector<std::shared_ptr<HttpRequest>> requests;
    for (int i = 0; i < 150; ++i) requests.push_back(HttpRequest::Send({.url = server.Url("/name")}));
    for (const auto& request : requests) EXPECT_EQ(request->Wait().body, "Ostrel");
    EXPECT_LE(server.OpenConnectionCount(), 100u);
}

namespace {

class Host : public engine::Component {
public:
    engine::Task<> Fetch(std::string url) {
        const auto request = HttpRequest::Send({.url = std::move(url)});
        co_await request;
        body = request->Answer().body;
    }
    std::string body;
    BOOST_DESCRIBE_CLASS(Host, (engine::Component), (), (), ())
};

}  // namespace

TEST_F(HttpRequestTest, ServesTasksAndEndsWithThem) {
    engine::Application app;
    const auto host = engine::SceneObject::Create("Host")->AddComponent<Host>();
    host->StartTask(host->Fetch(server.Url("/name")));
    ASSERT_TRUE(app.RunUntil([&] { return !host->body.empty(); }, 1'000'000));
    EXPECT_EQ(host->body, "Ostrel");

    server.AddFault("/silent", {.silent = true});
    engine::TaskHandle task = host->StartTask(host->Fetch(server.Url("/silent")));
    server.WaitForRequests(2);
    task.Stop();
    while (server.OpenConnectionCount() > 1) std::this_thread::yield();
}
