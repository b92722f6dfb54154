#include "client/backend/NetUtils.h"
#include "engine/base/Errors.h"
#include "engine/net/Url.h"
#include "outside/server/Signature.h"
#include "tests/client/backend/BackendTest.h"

namespace Telvo::Zuzi::QEL::test {

using RestApi::NetUtils;

TEST(Signing, KnownAnswer) {
    engine::Application app;
    app.clock.SetManual(1'714'552'200'000);
    EXPECT_EQ(NetUtils::GetTelvoAuthentication("0123456789abcdef0123456789abcdef",
                                               "fedcba9876543210fedcba9876543210", "https://h/a/b", "POST"),
              "qor-auth-v1/0123456789abcdef0123456789abcdef/2024-05-01T08:30:00Z/1200/host/"
              "7f7f7a6bbbc635c9dfbb13187aea8af6797c9535369bfc07edb0c1c2b384bb84");
    EXPECT_THROW(NetUtils::GetTelvoAuthentication("a", "s", "/a/b", "GET"), engine::InvalidArgumentError);
    // Sets the client's time from a response that has been in a cache for `age` seconds. Returns the time in
    // the next signature. In the first call, the device's clock is two hours slow.
    const auto learn = [](const char* age) {
        NetUtils::ReadServerTime({{"Date", "Wed, 01 May 2024 08:20:00 GMT"}, {"Age", age}}, NetUtils::Now());
        return NetUtils::GetTelvoAuthentication("a", "s", "https://h/", "GET").substr(14, 20);
    };
    app.clock.SetManual(1'714'545'000'000);
    EXPECT_EQ(learn("600"), "2024-05-01T08:30:00Z");
    app.clock.SetManual(1'714'551'600'000);
    EXPECT_EQ(learn("0"), "2024-05-01T08:20:00Z");
}

TEST(Signing, DescribesARequestInFourLines) {
    const std::pair<const char*, const char*> cases[] = {
        {"https://H/a/b", "/a/b\n\nhost:h"},
        {"http://h", "/\n\nhost:h"},
        {"https://h:80/a%20b+c?x=a%2Bb&flag&a=1&A=2&p=a/b", "/a%20b%2Bc\na=1%2C2&p=a/b&x=a%20b\nhost:h%3A80"},
        {"http://h:443/?a1=1&a=1&B=1&", "/\nB=1&a1=1&a=1\nhost:h%3A443"},
        {"https://h/欧?n=%E6%AC%A7=1", "/%E6%AC%A7\nn=%E6%AC%A7%3D1\nhost:h"},
    };
    for (const auto& [url, lines] : cases) {
        EXPECT_EQ(NetUtils::TelvoAuthenticationCanonicalRequest(*engine::Url::Parse(url), "GET"),
                  std::string("GET\n") + lines);
    }
    EXPECT_THROW(NetUtils::ParseQueryString({}), engine::ArgumentMissingError);
}

class SignedRequests : public BackendTest {
protected:
    /// Sends a request with this signature and returns the response's status.
    int64_t Send(const std::string& url, const std::string& signature) {
        int64_t status = 0;
        Run(RestApiManager::_http(
            url, "GET", "", {{"X-Qor-Signature", signature}},
            [&](int64_t code, auto&, auto&) { status = code; }, [&](int64_t code, auto&) { status = code; },
            0, false));
        return status;
    }
};

TEST_F(SignedRequests, PassTheServersOwnCheck) {
    server.Route("GET", "/signed/*", OnlySigned(server, [](const outside::Request&, outside::Reply reply) {
                     reply.Send("yes");
                 }));
    for (const char* path :
         {"/signed/a%20b", "/signed/a+b?x=a%2Bb&flag&a=1&A=2&p=a/b&", "/signed/欧?名=斯+楚%26&=1"}) {
        const std::string url = server.Url(path);
        EXPECT_EQ(Send(url, RestApiManager::GetSignature(url, "GET")), 200) << path;
        EXPECT_EQ(Send(url + "?more=1", RestApiManager::GetSignature(url, "GET")), 403);
        EXPECT_EQ(Send(url, RestApiManager::GetSignature(url, "POST")), 403);
    }
    const std::string url = server.Url("/signed/late"), signature = RestApiManager::GetSignature(url, "GET");
    EXPECT_EQ(Send(url, signature), 200);
    app.clock.SetManual((std::time(nullptr) - 3600) * 1000);
    EXPECT_EQ(Send(url, RestApiManager::GetSignature(url, "GET")), 403) << "an hour old";
    app.clock.SetManual(std::time(nullptr) * 1000);
    RestApiManager::SetAppSecretId("another");
    EXPECT_EQ(Send(url, RestApiManager::GetSignature(url, "GET")), 403);
}

}  // namespace Telvo::Zuzi::QEL::test
