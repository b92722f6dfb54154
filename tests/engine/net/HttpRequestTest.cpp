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

TEST_F(HttpRequestTest, TellsSuccessErrorPageAndMissingResponseApart) {
    // All addresses contain the word "secret", which no error text may repeat.
    server.Route("GET", "/secret/*", [](const Request&, Reply reply) { reply.Send("Ostrel"); });
    server.Route("GET", "/secret/page", [](const Request&, Reply reply) { reply.Status(404).Send("gone"); });
    const auto urlWithFault = [&](const std::string& path, const Fault& fault) {
        server.AddFault(path, fault);
        return server.Url(path);
    };
    const std::chrono::milliseconds longTimeout = 1min, shortTimeout = 400ms;

    const struct {
        std::string url;
        std::chrono::milliseconds timeout;
        std::string summary;
    } cases[] = {
        // a complete response
        {server.Url("/secret/fine"), longTimeout, "success 200 \"Ostrel\""},
        {server.SecureUrl("/secret/fine"), longTimeout, "success 200 \"Ostrel\""},
        {server.Url("/secret/page"), longTimeout, "http error 404 \"gone\""},
        // none before the timeout, or only the first 3 bytes
        {urlWithFault("/secret/silent", {.silent = true}), shortTimeout, "no connection 0 \"\""},
        {urlWithFault("/secret/stalls", {.stallAfter = 3}), shortTimeout, "no connection 200 \"\""},
        // broken off after 3 bytes, or 4 bytes shorter than announced
        {urlWithFault("/secret/cut", {.cutAfter = 3}), longTimeout, "no connection 200 \"\""},
        {urlWithFault("/secret/short", {.lengthError = 4}), longTimeout, "no connection 200 \"\""},
        // redirected forever, or to a file
        {urlWithFault("/secret/round", {.redirect = "/secret/round"}), longTimeout, "no connection 0 \"\""},
        {urlWithFault("/secret/file", {.redirect = "file:///etc/hostname"}), longTimeout,
         "no connection 0 \"\""},
        // no server, an unknown scheme, a missing file, no address
        {"http://127.0.0.1:1/secret", longTimeout, "no connection 0 \"\""},
        {"gopher://127.0.0.1/secret", longTimeout, "no connection 0 \"\""},
        {"/no/secret/file", longTimeout, "no connection 0 \"\""},
        {"", longTimeout, "no connection 0 \"\""},
    };
    for (const auto& expected : cases) {
        const HttpAnswer answer = Ask({.url = expected.url, .timeout = expected.timeout});
        EXPECT_EQ(Summary(answer), expected.summary) << expected.url << ": " << answer.error;
        EXPECT_EQ(answer.error.empty(), answer.Succeeded()) << expected.url;
        EXPECT_THAT(answer.error, testing::Not(testing::HasSubstr("secret")));
    }
}

TEST_F(HttpRequestTest, SendsTheFormOrBodyOfEachCallAndNothingOfTheCallBefore) {
    server.Route("POST", "/form",
                 [](const Request&, Reply reply) { reply.Header("Set-Cookie", "kept=1").Send(""); });
    HttpCall form{.method = "POST", .url = server.Url("/form")};
    form.SetForm({{"b", "x y&"}, {"a", "天"}, {"b", "2+2"}});  // the second "b" replaces the first
    Ask(form);
    // "X-SECOND" is the same header as "X-Second", so it replaces the value.
    Ask({.method = "POST",
         .url = server.Url("/form?q=a b"),
         .headers = {{"X-Second", ""}, {"x-first", "1"}, {"X-SECOND", "2"}, {"X-Empty", ""}},
         .body = std::string("a\0b", 3)});
    const std::vector<Request> sent = server.WaitForRequests(2);

    EXPECT_EQ(sent[0].body, "b=2%2B2&a=%E5%A4%A9");
    EXPECT_EQ(sent[0].Header("Content-Type"), "application/x-www-form-urlencoded");

    // The second request has neither the form's Content-Type nor the cookie that the first response has set.
    EXPECT_EQ(sent[1].target, "/form?q=a%20b");
    EXPECT_EQ(sent[1].body, std::string("a\0b", 3));
    using Headers = std::vector<std::pair<std::string, std::string>>;
    Headers headers = sent[1].headers;
    // Every request has these two.
    std::erase_if(headers,
                  [](const auto& header) { return header.first == "Host" || header.first == "Accept"; });
    EXPECT_EQ(headers,
              (Headers{{"X-Second", "2"}, {"x-first", "1"}, {"X-Empty", ""}, {"Content-Length", "3"}}));
}

TEST_F(HttpRequestTest, HeadersAndMethodsThatWouldAddLinesToTheRequestAreRefused) {
    EXPECT_THROW(HttpHeaders({{"Cookie", "id=1\r\nX-Other: 2"}}), engine::InvalidArgumentError);
    EXPECT_THROW(HttpHeaders({{"Cookie\nX-Other", "2"}}), engine::InvalidArgumentError);
    EXPECT_THROW(HttpHeaders({{"X-Other:", "2"}}), engine::InvalidArgumentError);
    EXPECT_THROW(Ask({.method = "GET / HTTP/1.1\r\n", .url = server.Url("/name")}),
                 engine::InvalidArgumentError);
    EXPECT_TRUE(server.Requests().empty());
}

TEST_F(HttpRequestTest, RepeatedHeadersOfAResponseAreJoined) {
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
    EXPECT_EQ(answer.headers.Find("X Two"), nullptr);  // not a valid name, so it's left out
}

TEST_F(HttpRequestTest, RequestFailsIfTheAddressCheckThrowsAtARedirect) {
    server.Route("GET", "/old", [](const Request&, Reply reply) { reply.Redirect("/new", 302); });
    const auto check = [](const std::string& address) {
        if (address.ends_with("/new")) throw std::runtime_error("out of tea");
        return true;
    };
    const auto request = HttpRequest::Send({.url = server.Url("/old")}, nullptr, check);
    EXPECT_EQ(request->Wait().outcome, HttpOutcome::NoConnection);
}

TEST_F(HttpRequestTest, RedirectToAnotherHostDropsSecretHeaders) {
    outside::LocalServer other;
    for (outside::LocalServer* target : {&server, &other}) {
        for (const char* method : {"GET", "POST"})
            target->Route(method, "/end", [](const Request&, Reply reply) { reply.Send("end"); });
    }
    other.Start();
    server.Route("POST", "/302",
                 [&](const Request&, Reply reply) { reply.Redirect(other.Url("/end"), 302); });
    server.Route("POST", "/307",
                 [&](const Request&, Reply reply) { reply.Redirect(other.Url("/end"), 307); });
    server.Route("POST", "/home", [&](const Request&, Reply reply) { reply.Redirect("/end", 307); });

    using Headers = std::vector<std::pair<std::string, std::string>>;
    const Headers all = {{"Cookie", "a=1"},
                         {"Authorization", "b"},
                         {"X-Some-Signature", "c"},
                         {"X-Plain", "d"},
                         {"Content-Type", "e"}};
    const struct {
        std::string path;
        const outside::LocalServer& target;
        // The request that arrives at the target
        std::string method;
        Headers headers;
        std::string body;
    } cases[] = {
        // 302 turns a POST request into a GET request without a body, so its Content-Type is dropped too.
        {"/302", other, "GET", {{"X-Plain", "d"}}, ""},
        {"/307", other, "POST", {{"X-Plain", "d"}, {"Content-Type", "e"}}, "text"},
        // On the same host, everything is sent again.
        {"/home", server, "POST", all, "text"},
    };
    for (const auto& expected : cases) {
        HttpCall call{.method = "POST", .url = server.Url(expected.path), .body = "text"};
        for (const auto& [name, value] : all) call.headers.Set(name, value);
        EXPECT_EQ(Summary(Ask(call)), "success 200 \"end\"") << expected.path;

        const Request arrived = expected.target.Requests().back();
        Headers arrivedHeaders;
        for (const auto& [name, value] : all) {
            const std::string arrivedValue(arrived.Header(name));
            if (!arrivedValue.empty()) arrivedHeaders.emplace_back(name, arrivedValue);
        }
        EXPECT_EQ(arrived.method, expected.method) << expected.path;
        EXPECT_EQ(arrivedHeaders, expected.headers) << expected.path;
        EXPECT_EQ(arrived.body, expected.body) << expected.path;
    }
}

TEST_F(HttpRequestTest, CertificateMustBeForTheHostAndFromATrustedAuthority) {
    // Each server has an authority of its own. This one is unknown.
    outside::LocalServer known;
    known.Start();
    EXPECT_EQ(Get(known.SecureUrl("/")).outcome, HttpOutcome::NoConnection);
    EXPECT_TRUE(known.Requests().empty());

    // This authority is trusted, but the certificate is another host's.
    outside::LocalServer stranger({.certificateHosts = {"elsewhere.example"}});
    stranger.Start();
    engine::Settings::Get().authority = stranger.AuthorityFile();
    EXPECT_EQ(Get(stranger.SecureUrl("/")).outcome, HttpOutcome::NoConnection);
    EXPECT_TRUE(stranger.Requests().empty());

    // The authorities of the system are trusted, and so is the one in the settings.
    setenv("SSL_CERT_FILE", known.AuthorityFile().c_str(), 1);  // replaces those of the system
    engine::Settings::Get().authority = server.AuthorityFile();
    EXPECT_EQ(Get(known.SecureUrl("/")).status, 404);  // `known` has no routes
    EXPECT_EQ(Get(server.SecureUrl("/name")).status, 200);
    unsetenv("SSL_CERT_FILE");
}

TEST_F(HttpRequestTest, ReadsFilesByTheirPathWithoutEscapes) {
    // In a URL, most of these special characters would have to be escaped.
    const auto folder =
        std::filesystem::temp_directory_path() / ("net test #1 100%25 天" + std::to_string(getpid()));
    std::filesystem::create_directories(folder);
    const std::string path = folder / "a?b.txt";
    std::ofstream(path) << "Ostrel";

    EXPECT_EQ(Summary(Get(path)), "success 200 \"Ostrel\"");
    EXPECT_EQ(Summary(Get("file://" + path)), "success 200 \"Ostrel\"");
    std::filesystem::remove_all(folder);
}

TEST_F(HttpRequestTest, ChunkHandlerGetsEachPartAsSoonAsItArrives) {
    std::vector<Reply> open;
    server.Route("GET", "/halves", [&](const Request&, Reply reply) {
        reply.Write("one ");
        open.push_back(reply);
    });

    // Send the second half of the response only after the client has got the first half.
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
    EXPECT_EQ(Summary(request->Wait()), "success 200 \"\"");  // the handler has taken the body
    EXPECT_EQ(got, "one two");

    // A handler may destroy its own request. This time, the second half never comes.
    got.clear();
    std::shared_ptr<HttpRequest> destroyed;
    destroyed = HttpRequest::Send({.url = server.Url("/halves")}, [&](std::string_view chunk) {
        got += chunk;
        destroyed.reset();
    });
    while (destroyed && destroyed->KeepWaiting()) std::this_thread::yield();
    EXPECT_EQ(got, "one ");
    server.Run([&] { open.clear(); });
}

TEST_F(HttpRequestTest, BodyLargerThanTheCallAllowsIsRefusedUnlessAChunkHandlerTakesIt) {
    const std::string large(300'000, 'x');
    server.Route("GET", "/large", [&](const Request&, Reply reply) { reply.Send(large); });
    const std::string url = server.Url("/large");

    const HttpAnswer refused = Ask({.url = url, .maxBytes = large.size() - 1});
    EXPECT_EQ(Summary(refused), "no connection 200 \"\"");
    EXPECT_EQ(refused.error, "The response is too large");
    EXPECT_EQ(Ask({.url = url, .maxBytes = large.size()}).body, large);

    std::string got;
    HttpRequest::Send({.url = url, .maxBytes = 1}, [&](std::string_view chunk) { got += chunk; })->Wait();
    EXPECT_EQ(got, large);
}

TEST_F(HttpRequestTest, ManyRequestsAtOnceUseAtMost100Connections) {
    std::vector<std::shared_ptr<HttpRequest>> requests;
    for (int i = 0; i < 150; ++i) requests.push_back(HttpRequest::Send({.url = server.Url("/name")}));

    for (const auto& request : requests) EXPECT_EQ(request->Wait().body, "Ostrel");
    EXPECT_LE(server.OpenConnectionCount(), 100u);
}

namespace {

class Host : public engine::Component {
public:
    /// Requests `url`, and stores the response in `body`.
    engine::Task<> Fetch(std::string url) {
        const auto request = HttpRequest::Send({.url = std::move(url)});
        co_await request;
        body = request->Answer().body;
    }
    std::string body;
    BOOST_DESCRIBE_CLASS(Host, (engine::Component), (), (), ())
};

}  // namespace

TEST_F(HttpRequestTest, TaskCanAwaitTheResponse) {
    engine::Application app;
    const auto host = engine::SceneObject::Create("Host")->AddComponent<Host>();

    host->StartTask(host->Fetch(server.Url("/name")));

    ASSERT_TRUE(app.RunUntil([&] { return !host->body.empty(); }, 1'000'000));
    EXPECT_EQ(host->body, "Ostrel");
}

/// Passes if the connection ends. Otherwise the last line waits forever.
TEST_F(HttpRequestTest, StoppedTaskEndsItsRequest) {
    engine::Application app;
    const auto host = engine::SceneObject::Create("Host")->AddComponent<Host>();
    server.AddFault("/silent", {.silent = true});
    engine::TaskHandle task = host->StartTask(host->Fetch(server.Url("/silent")));
    server.WaitForRequests(1);

    task.Stop();

    while (server.OpenConnectionCount() > 0) std::this_thread::yield();
}
