#pragma once

#include <memory>

#include "client/backend/IRestApiManager.h"

namespace Telvo::Zuzi::QEL::RestApi {

struct Endpoint;

/// The one implementation. Made with std::make_shared: an open request keeps it.
///
/// Single requests are in RestApiManager.cpp, signing in and what belongs to it in AccountFlows.cpp.
class RestApiManager : public Protocol::IRestApiManager, public std::enable_shared_from_this<RestApiManager> {
    using Text = Protocol::Text;

public:
    void SetAppId(const Text& value) override { appId = value; }
    void SetAppSecretId(const Text& value) override { appSecretId = value; }
    void SetAccountId(const Text& value) override {
        if (value != accountId) ++m_users;
        // A sign-out also ends what would sign somebody in.
        if (value.empty()) ++m_signIns;
        accountId = value;
    }
    void SetToken(const Text& value) override { token = value; }
    void SetTenantId(const Text& value) override { tenantId = value; }

    engine::Task<> _http(Text url, Text Method, Text param, engine::HttpHeaders reqHeaders,
                         Protocol::HttpSucceeded onSuccessed, Protocol::HttpFailed onFailed, int timeout,
                         bool vrCookie) override;
    engine::Task<> _http_stream(Text url, Text Method, Text param, engine::HttpHeaders reqHeaders,
                                Protocol::HttpSucceeded onSuccessed, Protocol::HttpFailed onFailed,
                                int timeout, bool vrCookie, Protocol::HttpReceived onRecv) override;
    Text GetStage() const override;
    Text GetSignature(const Text& url, const Text& method) override;

    void LoginTelvoTessera(const Text& passCookie, Protocol::SignedIn onSuccessed, Protocol::Refused onFailed,
                           bool anonymous) override;
    void GetTenant(Protocol::Answered onSuccessed, Protocol::Refused onFailed) override;
    void LoginDevelop(std::function<void(const Protocol::DevelopResponse&)> onSuccessed,
                      Protocol::Refused onFailed) override;
    void SMSCodeLogin(const Text& phoneNum, Protocol::Answered onSuccessed,
                      Protocol::Refused onFailed) override;
    void VerifySMSCodeLogin(const Text& phoneNum, const Text& smsCode, Protocol::SignedIn onSuccessed,
                            Protocol::Refused onFailed) override;
    void AccountCancel(Protocol::Answered onSuccessed, Protocol::Refused onFailed) override;

private:
    struct Request;

    static engine::Task<> Run(std::shared_ptr<RestApiManager> self, Request request);
    /// Adds what every request says. Throws an InvalidArgumentError for what can't be sent.
    void Complete(Request& request) const;
    Text GetVRCookie() const;

    /// Signs in, remembers who that is, and fetches the tenant.
    void SignIn(const Endpoint& endpoint, const Text& body, engine::HttpHeaders headers,
                Protocol::SignedIn onSuccessed, Protocol::Refused onFailed);
    void ReadLogin(const engine::HttpHeaders& headers);

    Text appId, appSecretId, accountId, token, tenantId;
    int m_signIns = 0;
    /// Counts who was signed in, and nobody, too.
    int m_users = 0;
};

}  // namespace Telvo::Zuzi::QEL::RestApi
