#pragma once

#include <memory>

#include "client/backend/IRestApiManager.h"

namespace Telvo::Zuzi::QEL::RestApi {

struct Endpoint;

/// Implementation of IRestApiManager. Create it with std::make_shared: running requests keep it alive.
///
/// RestApiManager.cpp has the general requests, AccountFlows.cpp those for signing in and for accounts.
class RestApiManager : public Protocol::IRestApiManager, public std::enable_shared_from_this<RestApiManager> {
    using Text = Protocol::Text;

public:
    void SetAppId(const Text& value) override { appId = value; }
    void SetAppSecretId(const Text& value) override { appSecretId = value; }
    void SetAccountId(const Text& value) override {
        if (value != accountId) ++m_accountChanges;
        // An empty id means a sign-out, which also cancels a sign-in that is still running.
        if (value.empty()) ++m_signInOutCount;
        accountId = value;
    }
    void SetToken(const Text& value) override { token = value; }
    void SetTenantId(const Text& value) override { tenantId = value; }

    // `withLogin`: the interface calls this argument `vrCookie`.
    engine::Task<> _http(Text url, Text method, Text body, engine::HttpHeaders headers,
                         Protocol::HttpSucceeded onSuccessed, Protocol::HttpFailed onFailed, int timeout,
                         bool withLogin) override;
    engine::Task<> _http_stream(Text url, Text method, Text body, engine::HttpHeaders headers,
                                Protocol::HttpSucceeded onSuccessed, Protocol::HttpFailed onFailed,
                                int timeout, bool withLogin, Protocol::HttpReceived onRecv) override;
    Text GetStage() const override;
    Text GetSignature(const Text& url, const Text& method) override;

    void LoginTelvoTessera(const Text& accountCookie, Protocol::SignedIn onSuccessed,
                           Protocol::Refused onFailed, bool anonymous) override;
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
    class SignInProcess;

    static engine::Task<> Run(std::shared_ptr<RestApiManager> self, Request request);
    engine::Task<engine::HttpAnswer> Send(Request& request) const;
    void PrepareRequest(Request& request) const;
    Text GetVRCookie() const;
    void SignIn(const Endpoint& endpoint, const Text& body, engine::HttpHeaders headers,
                Protocol::SignedIn onSuccessed, Protocol::Refused onFailed);
    void StoreLogin(const engine::HttpHeaders& headers);

    Text appId, appSecretId, accountId, token, tenantId;
    /// Number of sign-ins and sign-outs. If it increases while a sign-in runs, that sign-in no longer counts.
    int m_signInOutCount = 0;
    /// Number of times that the signed-in account has changed. If it increases while a request runs, the
    /// request's user has signed out.
    int m_accountChanges = 0;
};

}  // namespace Telvo::Zuzi::QEL::RestApi
