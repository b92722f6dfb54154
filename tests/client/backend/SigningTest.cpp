#include "client/backend/NetUtils.h"
#include "engine/base/Errors.h"
#include "engine/net/Url.h"
#include "outside/server/Signature.h"
#include "tests/client/backend/BackendTest.h"

namespace Telvo::Zuzi::QEL::test {

using RestApi::NetUtils;

TEST(Signing, SignatureOfKnownRequestHasKnownValue) {
    engine::Application app;
    app.clock.SetManual(1'714'552'200'000);  // 2024-05-01 08:30:00 UTC, in milliseconds

    // A signature consists of the access key, the time, the seconds for which it's valid (1200), the signed
    // header, and a hash.
    EXPECT_EQ(NetUtils::GetTelvoAuthentication("0123456789abcdef0123456789abcdef",
                                               "fedcba9876543210fedcba9876543210", "https://h/a/b", "POST"),
              "qor-auth-v1/0123456789abcdef0123456789abcdef/2024-05-01T08:30:00Z/1200/host/"
              "7f7f7a6bbbc635c9dfbb13187aea8af6797c9535369bfc07edb0c1c2b384bb84");
}

TEST(Signing, UrlWithoutHostCannotBeSigned) {
    engine::Application app;
    EXPECT_THROW(NetUtils::GetTelvoAuthentication("a", "s", "/a/b", "GET"), engine::InvalidArgumentError);
}

TEST(Signing, SignatureHasServerTimeWhenDeviceClockIsWrong) {
    engine::Application app;
    const auto getSignedTime = [] {
        const std::string signature = NetUtils::GetTelvoAuthentication("a", "s", "https://h/", "GET");
        return signature.substr(14, 20);  // the part after "qor-auth-v1/a/"
    };

    // The device's clock shows 06:30. The server wrote its response at 08:20, and a cache has kept it for 600
    // seconds. So it's 08:30 now.
    app.clock.SetManual(1'714'545'000'000);
    NetUtils::ReadServerTime({{"Date", "Wed, 01 May 2024 08:20:00 GMT"}, {"Age", "600"}}, NetUtils::Now());
    EXPECT_EQ(getSignedTime(), "2024-05-01T08:30:00Z");

    // The device's clock has been set right: it shows 08:20, as the server's does.
    app.clock.SetManual(1'714'551'600'000);
    NetUtils::ReadServerTime({{"Date", "Wed, 01 May 2024 08:20:00 GMT"}, {"Age", "0"}}, NetUtils::Now());
    EXPECT_EQ(getSignedTime(), "2024-05-01T08:20:00Z");
}

// The signed text has four lines: method, path, sorted query, and host.
TEST(Signing, SignedTextHasPathSortedQueryAndHost) {
    const struct {
        const char* what;
        const char* url;
        const char* linesAfterMethod;
    } cases[] = {
        {"host in capitals", "https://H/a/b", "/a/b\n\nhost:h"},
        {"no path", "http://h", "/\n\nhost:h"},
        {"a repeated name, a name without a value, and http's port with https",
         "https://h:80/a%20b+c?x=a%2Bb&flag&a=1&A=2&p=a/b", "/a%20b%2Bc\na=1%2C2&p=a/b&x=a%20b\nhost:h%3A80"},
        {"names that begin alike, and https's port with http", "http://h:443/?a1=1&a=1&B=1&",
         "/\nB=1&a1=1&a=1\nhost:h%3A443"},
        {"characters outside ASCII", "https://h/欧?n=%E6%AC%A7=1", "/%E6%AC%A7\nn=%E6%AC%A7%3D1\nhost:h"},
    };
    for (const auto& [what, url, linesAfterMethod] : cases) {
        EXPECT_EQ(NetUtils::TelvoAuthenticationCanonicalRequest(*engine::Url::Parse(url), "GET"),
                  std::string("GET\n") + linesAfterMethod)
            << what;
    }
}

TEST(Signing, ParsingQueryThatIsMissingThrows) {
    EXPECT_THROW(NetUtils::ParseQueryString({}), engine::ArgumentMissingError);
}

/// Fixture with a server that answers GET requests below /signed/ with status 200 if their signature is
/// right, and with 403 otherwise.
class SignedRequests : public BackendTest {
protected:
    SignedRequests() {
        server.Route(
            "GET", "/signed/*",
            OnlySigned(server, [](const outside::Request&, outside::Reply reply) { reply.Send("yes"); }));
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
        const std::string url = server.Url(path);
        const std::string signature = RestApiManager::GetSignature(url, "GET");
        EXPECT_EQ(SendAndGetStatus(url, signature), 200) << path;
        EXPECT_EQ(SendAndGetStatus(url + "?more=1", signature), 403) << path;
        EXPECT_EQ(SendAndGetStatus(url, RestApiManager::GetSignature(url, "POST")), 403) << path;
    }
}

TEST_F(SignedRequests, SignatureExpiresWithinAnHour) {
    const std::string url = server.Url("/signed/late");
    EXPECT_EQ(SendAndGetStatus(url, RestApiManager::GetSignature(url, "GET")), 200);

    app.clock.SetManual((std::time(nullptr) - 3600) * 1000);
    const std::string hourOldSignature = RestApiManager::GetSignature(url, "GET");
    EXPECT_EQ(SendAndGetStatus(url, hourOldSignature), 403);

    // The client has learned from this response that its clock is an hour slow, and keeps that in a static
    // variable. Another response resets it, so that later tests aren't affected.
    app.clock.SetManual(std::time(nullptr) * 1000);
    SendAndGetStatus(url, "");
}

TEST_F(SignedRequests, SignatureWithAnotherSecretKeyIsRefused) {
    const std::string url = server.Url("/signed/late");
    RestApiManager::SetAppSecretId("another");
    EXPECT_EQ(SendAndGetStatus(url, RestApiManager::GetSignature(url, "GET")), 403);
}

}  // namespace Telvo::Zuzi::QEL::test
