#include "client/backend/NetUtils.h"
#include "engine/base/Errors.h"
#include "engine/net/Url.h"
#include "outside/server/Signature.h"
#include "tests/client/backend/BackendTest.h"

namespace Telvo::Zuzi::QEL::test {

using RestApi::NetUtils;
using testing::HasSubstr;

TEST(Signing, SignatureOfKnownRequestHasKnownValue) {
    engine::Application app;
    app.clock.SetManual(1'714'552'200'000);  // 2024-05-01T08:30:00Z
    // A signature consists of the access key, the time, the seconds for which it's valid, the signed header,
    // and a hash.
    EXPECT_EQ(NetUtils::GetTelvoAuthentication("0123456789abcdef0123456789abcdef",
                                               "fedcba9876543210fedcba9876543210", "https://h/a/b", "POST"),
              "qor-auth-v1/0123456789abcdef0123456789abcdef/2024-05-01T08:30:00Z/1200/host/"
              "7f7f7a6bbbc635c9dfbb13187aea8af6797c9535369bfc07edb0c1c2b384bb84");
}

TEST(Signing, UrlWithoutHostCannotBeSigned) {
    engine::Application app;
    EXPECT_THROW(NetUtils::GetTelvoAuthentication("access key", "secret key", "/a/b", "GET"),
                 engine::InvalidArgumentError);
}

// --- The signed text: method, path, query and host

TEST(Signing, SignedTextHasPathSortedQueryAndHost) {
    const struct {
        const char *what, *url, *path, *query, *host;
    } cases[] = {
        {"host in capitals", "https://H/a/b", "/a/b", "", "h"},
        {"no path", "https://h", "/", "", "h"},
        {"unsorted names", "https://h/?x=1&a1=1&a=1&B=1", "/", "B=1&a1=1&a=1&x=1", "h"},
        {"a repeated name", "https://h/?a=1&A=2", "/", "a=1%2C2", "h"},
        {"a name without a value", "https://h/?flag&a=1", "/", "a=1", "h"},
        {"an & at the end", "https://h/?a=1&", "/", "a=1", "h"},
        {"a space and a plus in the path", "https://h/a%20b+c", "/a%20b%2Bc", "", "h"},
        {"a plus and a slash in the query", "https://h/?x=a%2Bb&y=a/b", "/", "x=a%20b&y=a/b", "h"},
        {"characters outside ASCII", "https://h/欧?n=%E6%AC%A7=1", "/%E6%AC%A7", "n=%E6%AC%A7%3D1", "h"},
        {"http's port with https", "https://h:80/", "/", "", "h%3A80"},
        {"https's port with http", "http://h:443/", "/", "", "h%3A443"},
    };
    for (const auto& [what, url, path, query, host] : cases) {
        const std::string expected = std::string("GET\n") + path + "\n" + query + "\nhost:" + host;
        EXPECT_EQ(NetUtils::TelvoAuthenticationCanonicalRequest(*engine::Url::Parse(url), "GET"), expected)
            << what;
    }
}

TEST(Signing, MissingQueryCannotBeParsed) {
    EXPECT_THROW(NetUtils::ParseQueryString(std::nullopt), engine::ArgumentMissingError);
}

TEST(Signing, SignatureHasServerTimeIfDeviceClockIsWrong) {
    engine::Application app;
    const auto createSignature = [] {
        return NetUtils::GetTelvoAuthentication("access key", "secret key", "https://h/", "GET");
    };
    // The server wrote its response at 08:00, and a cache has kept it for 600 seconds.
    app.clock.SetManual(1'714'543'200'000);  // 2024-05-01T06:00:00Z
    NetUtils::UpdateServerClock({{"Date", "Wed, 01 May 2024 08:00:00 GMT"}, {"Age", "600"}}, NetUtils::Now());
    EXPECT_THAT(createSignature(), HasSubstr("/2024-05-01T08:10:00Z/"));

    // Set the device's clock right.
    app.clock.SetManual(1'714'550'400'000);  // 2024-05-01T08:00:00Z
    NetUtils::UpdateServerClock({{"Date", "Wed, 01 May 2024 08:00:00 GMT"}, {"Age", "0"}}, NetUtils::Now());
    EXPECT_THAT(createSignature(), HasSubstr("/2024-05-01T08:00:00Z/"));
}

// --- Signed requests

/// Fixture with a server that answers GET requests below /signed/ with status 200 if their signature is
/// right, and with 403 otherwise.
class SignedRequests : public BackendTest {
protected:
    SignedRequests() {
        server.Route("GET", "/signed/*",
                     RequireSignature(
                         server, [](const outside::Request&, outside::Reply reply) { reply.Send("yes"); }));
    }
    ~SignedRequests() override {
        // With every response, the client compares the clocks, and keeps the result in a static variable. So
        // end with the right time.
        app.clock.SetManual(std::time(nullptr) * 1000);
        SendAndGetStatus(server.Url("/signed/end"), "");
    }

    /// Sends a GET request with this signature and returns the response's status.
    int64_t SendAndGetStatus(const std::string& url, const std::string& signature) {
        int64_t status = 0;
        Run(RestApiManager::_http(
            url, "GET", "", {{"X-Qor-Signature", signature}},
            [&](int64_t code, auto&, auto&) { status = code; }, [&](int64_t code, auto&) { status = code; },
            0, false));
        return status;
    }
};

TEST_F(SignedRequests, SignatureIsValidOnlyForItsUrlAndMethod) {
    for (const char* path :
         {"/signed/a%20b", "/signed/a+b?x=a%2Bb&flag&a=1&A=2&p=a/b&", "/signed/欧?名=斯+楚%26&=1"}) {
        const std::string url = server.Url(path), signature = RestApiManager::GetSignature(url, "GET");
        EXPECT_EQ(SendAndGetStatus(url, signature), 200) << path;
        EXPECT_EQ(SendAndGetStatus(url + "?more=1", signature), 403) << path;
        EXPECT_EQ(SendAndGetStatus(url, RestApiManager::GetSignature(url, "POST")), 403) << path;
    }
}

TEST_F(SignedRequests, SignatureExpiresWithinAnHour) {
    const std::string url = server.Url("/signed/page");
    const int64_t now = std::time(nullptr);
    app.clock.SetManual((now - 3600) * 1000);
    const std::string hourOldSignature = RestApiManager::GetSignature(url, "GET");
    app.clock.SetManual(now * 1000);
    EXPECT_EQ(SendAndGetStatus(url, hourOldSignature), 403);
}

TEST_F(SignedRequests, SignatureWithAnotherSecretKeyIsRefused) {
    RestApiManager::SetAppSecretId("another secret key");
    const std::string url = server.Url("/signed/page");
    EXPECT_EQ(SendAndGetStatus(url, RestApiManager::GetSignature(url, "GET")), 403);
}

}  // namespace Telvo::Zuzi::QEL::test
