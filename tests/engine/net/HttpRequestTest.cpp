#include "engine/net/HttpRequest.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <atomic>
#include <fstream>
#include <optional>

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

/// Describes a response in one line: the status and the body, or why the request has failed.
std::string Summary(const HttpAnswer& answer) {
    if (!answer.Succeeded()) return "failed: " + answer.error;
    return "success " + std::to_string(answer.status) + " \"" + answer.body + "\"";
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

    using enum engine::HttpOutcome;
    const struct {
        std::string url;
        HttpOutcome outcome;
        int64_t status;
        std::string body = "";
        std::chrono::milliseconds timeout = 1min;
    } cases[] = {
        {server.Url("/secret/fine"), Success, 200, "Ostrel"},
        {server.SecureUrl("/secret/fine"), Success, 200, "Ostrel"},
        {server.Url("/secret/page"), HttpError, 404, "gone"},
        // The headers arrive, but not the whole body.
        {urlWithFault("/secret/cut", {.cutAfter = 3}), NoConnection, 200},
        {urlWithFault("/secret/short", {.lengthError = 4}), NoConnection, 200},
        {urlWithFault("/secret/stalls", {.stallAfter = 3}), NoConnection, 200, "", /*timeout=*/1s},
        // No response comes.
        {urlWithFault("/secret/silent", {.silent = true}), NoConnection, 0, "", /*timeout=*/400ms},
        {"http://127.0.0.1:1/secret", NoConnection, 0},
        // redirected forever, or to a file
        {urlWithFault("/secret/round", {.redirect = "/secret/round"}), NoConnection, 0},
        {urlWithFault("/secret/file", {.redirect = "file:///etc/hostname"}), NoConnection, 0},
        // an unknown scheme, a missing file, no address
        {"gopher://127.0.0.1/secret", NoConnection, 0},
        {"/no/secret/file", NoConnection, 0},
        {"", NoConnection, 0},
    };
    for (const auto& expected : cases) {
        const HttpAnswer answer = Ask({.url = expected.url, .timeout = expected.timeout});
        EXPECT_EQ(answer.outcome, expected.outcome) << expected.url << ": " << answer.error;
        EXPECT_EQ(answer.status, expected.status) << expected.url;
        EXPECT_EQ(answer.body, expected.body) << expected.url;
        EXPECT_EQ(answer.error.empty(), answer.Succeeded()) << expected.url;
        EXPECT_THAT(answer.error, testing::Not(testing::HasSubstr("secret")));
    }
}

TEST_F(HttpRequestTest, RequestHasItsOwnFormOrBodyAndNothingOfTheOneBefore) {
    server.Route("POST", "/form",
                 [](const Request&, Reply reply) { reply.Header("Set-Cookie", "kept=1").Send(""); });
    HttpCall form{.method = "POST", .url = server.Url("/form")};
    form.SetForm({{"b", "x y&"}, {"a", "天"}, {"b", "2+2"}});  // the second "b" replaces the first
    Ask(form);
    const Request formRequest = server.Requests().back();
    EXPECT_EQ(formRequest.body, "b=2%2B2&a=%E5%A4%A9");
    EXPECT_EQ(formRequest.Header("Content-Type"), "application/x-www-form-urlencoded");

    // "X-COLOUR" is the same header as "X-Colour", so it replaces the value.
    Ask({.method = "POST",
         .url = server.Url("/form?q=a b"),
         .headers = {{"X-Colour", "red"}, {"x-size", "1"}, {"X-COLOUR", "blue"}, {"X-Empty", ""}},
         .body = std::string("a\0b", 3)});
    const Request request = server.Requests().back();
    EXPECT_EQ(request.target, "/form?q=a%20b");
    EXPECT_EQ(request.body, std::string("a\0b", 3));

    // It has neither the form's Content-Type nor the cookie. Every request has "Host" and "Accept".
    using Headers = std::vector<std::pair<std::string, std::string>>;
    Headers headers = request.headers;
    std::erase_if(headers,
                  [](const auto& header) { return header.first == "Host" || header.first == "Accept"; });
    EXPECT_EQ(headers,
              (Headers{{"X-Colour", "blue"}, {"x-size", "1"}, {"X-Empty", ""}, {"Content-Length", "3"}}));
}

TEST_F(HttpRequestTest, InvalidHeadersAndMethodsAreRefused) {
    EXPECT_THROW(HttpHeaders({{"Cookie", "id=1\r\nX-Other: 2"}}), engine::InvalidArgumentError);
    EXPECT_THROW(HttpHeaders({{"Cookie\nX-Other", "2"}}), engine::InvalidArgumentError);
    EXPECT_THROW(HttpHeaders({{"X-Other:", "2"}}), engine::InvalidArgumentError);
    EXPECT_THROW(Ask({.method = "GET / HTTP/1.1\r\n", .url = server.Url("/name")}),
                 engine::InvalidArgumentError);
    EXPECT_TRUE(server.Requests().empty());
}

TEST_F(HttpRequestTest, RepeatedHeadersOfAResponseAreJoinedAndInvalidOnesLeftOut) {
    server.Route("GET", "/headers", [](const Request&, Reply reply) {
        reply.Header("X-Colour", "red")
            .Header("Invalid Name", "2")
            .Header("Set-Cookie", "a=1")
            .Header("set-cookie ", "b=2")
            .Send("");
    });
    const HttpAnswer answer = Get(server.Url("/headers"));
    EXPECT_EQ(answer.headers["x-colour"], "red");
    EXPECT_EQ(answer.headers["SET-COOKIE"], "a=1,b=2");
    EXPECT_EQ(answer.headers.Find("Invalid Name"), nullptr);
}

TEST_F(HttpRequestTest, RequestFailsIfTheAddressCheckThrowsAtARedirect) {
    server.Route("GET", "/old", [](const Request&, Reply reply) { reply.Redirect("/new", 302); });
    const auto checkAddress = [](const std::string& address) {
        if (address.ends_with("/new")) throw std::runtime_error("can't check this address");
        return true;
    };

    const auto request = HttpRequest::Send({.url = server.Url("/old")}, /*onChunk=*/nullptr, checkAddress);

    EXPECT_EQ(request->Wait().outcome, HttpOutcome::NoConnection);
    EXPECT_EQ(server.Requests().size(), 1u);  // "/new" was never requested
}

TEST_F(HttpRequestTest, RedirectToAnotherHostDropsSecretHeaders) {
    outside::LocalServer other;
    other.Start();
    const auto sendEnd = [](const Request&, Reply reply) { reply.Send("end"); };
    server.Route("POST", "/end", sendEnd);
    other.Route("POST", "/end", sendEnd);
    other.Route("GET", "/end", sendEnd);

    using Headers = std::vector<std::pair<std::string, std::string>>;
    const Headers all = {{"Cookie", "a=1"},
                         {"Authorization", "b"},
                         {"X-Some-Signature", "c"},
                         {"X-Plain", "d"},
                         {"Content-Type", "e"}};
    const struct {
        int status;
        const outside::LocalServer& target;
        // The request that arrives at the target
        std::string method;
        Headers headers;
        std::string body;
    } cases[] = {
        // 302 turns a POST request into a GET request without a body, so its Content-Type is dropped too.
        {302, other, "GET", {{"X-Plain", "d"}}, ""},
        // 307 repeats the request as it is, except for the secret headers.
        {307, other, "POST", {{"X-Plain", "d"}, {"Content-Type", "e"}}, "text"},
        // On the same host, everything is sent again.
        {307, server, "POST", all, "text"},
    };
    for (const auto& expected : cases) {
        SCOPED_TRACE(expected.method + " " + expected.target.Url("/end"));
        server.Route("POST", "/start", [&](const Request&, Reply reply) {
            reply.Redirect(expected.target.Url("/end"), expected.status);
        });
        HttpCall call{.method = "POST", .url = server.Url("/start"), .body = "text"};
        for (const auto& [name, value] : all) call.headers.Set(name, value);
        EXPECT_EQ(Summary(Ask(call)), "success 200 \"end\"");

        const Request arrived = expected.target.Requests().back();
        Headers arrivedHeaders;
        for (const auto& [name, value] : all) {
            const std::string arrivedValue = arrived.Header(name);
            if (!arrivedValue.empty()) arrivedHeaders.emplace_back(name, arrivedValue);
        }
        EXPECT_EQ(arrived.method, expected.method);
        EXPECT_EQ(arrivedHeaders, expected.headers);
        EXPECT_EQ(arrived.body, expected.body);
    }
}

TEST_F(HttpRequestTest, CertificateMustBeForTheHostAndFromATrustedAuthority) {
    // Each server has an authority of its own. The client doesn't trust that of `other` yet.
    outside::LocalServer other;
    other.Start();
    EXPECT_EQ(Get(other.SecureUrl("/")).outcome, HttpOutcome::NoConnection);
    EXPECT_TRUE(other.Requests().empty());

    // A trusted authority, but a certificate for another host
    outside::LocalServer misnamed({.certificateHosts = {"elsewhere.example"}});
    misnamed.Start();
    engine::Settings::Get().authority = misnamed.AuthorityFile();
    EXPECT_EQ(Get(misnamed.SecureUrl("/")).outcome, HttpOutcome::NoConnection);
    EXPECT_TRUE(misnamed.Requests().empty());

    // The client trusts the system's authorities, which are in this variable's file, and the one in the
    // settings.
    setenv("SSL_CERT_FILE", other.AuthorityFile().c_str(), /*overwrite=*/1);
    engine::Settings::Get().authority = server.AuthorityFile();
    EXPECT_EQ(Get(other.SecureUrl("/")).status, 404);  // connected, but `other` has no pages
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

TEST_F(HttpRequestTest, ChunkHandlerGetsEachPartAtOnceAndMayDestroyItsRequest) {
    // The server sends the first half of the response, and the test sends the second half.
    std::optional<Reply> openReply;
    server.Route("GET", "/halves", [&](const Request&, Reply reply) {
        reply.Write("one ");
        openReply.emplace(reply);
    });
    std::string received;
    const auto onChunk = [&](std::string_view chunk) { received += chunk; };
    const auto request = HttpRequest::Send({.url = server.Url("/halves")}, onChunk);
    while (received.empty() && request->KeepWaiting()) std::this_thread::yield();
    ASSERT_EQ(received, "one ");

    server.Run([&] {
        openReply->Write("two");
        openReply->End();
        openReply.reset();
    });
    EXPECT_EQ(Summary(request->Wait()), "success 200 \"\"");  // the handler has taken the body
    EXPECT_EQ(received, "one two");

    // Only the first 3 bytes of "Ostrel" arrive.
    server.AddFault("/name", {.stallAfter = 3});
    received.clear();
    std::shared_ptr<HttpRequest> destroyed;
    const auto destroyRequest = [&](std::string_view chunk) {
        received += chunk;
        destroyed.reset();
    };
    destroyed = HttpRequest::Send({.url = server.Url("/name")}, destroyRequest);
    while (destroyed && destroyed->KeepWaiting()) std::this_thread::yield();
    EXPECT_EQ(received, "Ost");
}

TEST_F(HttpRequestTest, BodyLargerThanTheCallAllowsIsRefusedUnlessAChunkHandlerTakesIt) {
    const std::string large(300'000, 'x');
    server.Route("GET", "/large", [&](const Request&, Reply reply) { reply.Send(large); });
    const std::string url = server.Url("/large");

    const HttpAnswer refused = Ask({.url = url, .maxBytes = 299'999});
    EXPECT_EQ(refused.outcome, HttpOutcome::NoConnection);
    EXPECT_EQ(refused.status, 200);
    EXPECT_EQ(refused.body, "");
    EXPECT_EQ(refused.error, "The response is too large");
    EXPECT_EQ(Ask({.url = url, .maxBytes = 300'000}).body, large);

    std::string received;
    const auto onChunk = [&](std::string_view chunk) { received += chunk; };
    HttpRequest::Send({.url = url, .maxBytes = 1}, onChunk)->Wait();
    EXPECT_EQ(received, large);
}

TEST_F(HttpRequestTest, ManyRequestsAtOnceUseAtMost100Connections) {
    std::atomic<size_t> mostConnections = 0;
    server.Route("GET", "/count", [&](const Request&, Reply reply) {
        mostConnections = std::max(mostConnections.load(), server.OpenConnectionCount());
        reply.Send("counted");
    });

    std::vector<std::shared_ptr<HttpRequest>> requests;
    for (int i = 0; i < 150; ++i) requests.push_back(HttpRequest::Send({.url = server.Url("/count")}));

    for (const auto& request : requests) EXPECT_EQ(request->Wait().body, "counted");
    EXPECT_LE(mostConnections.load(), 100u);
}

namespace {

class Downloader : public engine::Component {
public:
    /// Requests `url`, and stores the response in `body`.
    engine::Task<> Fetch(std::string url) {
        const auto request = HttpRequest::Send({.url = std::move(url)});
        co_await request;
        body = request->Answer().body;
    }
    std::string body;
    BOOST_DESCRIBE_CLASS(Downloader, (engine::Component), (), (), ())
};

}  // namespace

TEST_F(HttpRequestTest, TaskCanAwaitTheResponse) {
    engine::Application app;
    const auto downloader = engine::SceneObject::Create("Downloader")->AddComponent<Downloader>();

    // Fetch() awaits the response and stores its body. The server answers "/name" with "Ostrel".
    downloader->StartTask(downloader->Fetch(server.Url("/name")));

    ASSERT_TRUE(app.RunUntil([&] { return !downloader->body.empty(); }, /*frames=*/1'000'000));
    EXPECT_EQ(downloader->body, "Ostrel");
}

/// Passes if the connection ends. Otherwise the last line waits forever.
TEST_F(HttpRequestTest, StoppedTaskEndsItsRequest) {
    engine::Application app;
    const auto downloader = engine::SceneObject::Create("Downloader")->AddComponent<Downloader>();
    server.AddFault("/silent", {.silent = true});  // the response never comes
    engine::TaskHandle task = downloader->StartTask(downloader->Fetch(server.Url("/silent")));
    server.WaitForRequests(1);

    task.Stop();

    while (server.OpenConnectionCount() > 0) std::this_thread::yield();
}
