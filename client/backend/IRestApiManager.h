#pragma once

#include <cstdint>
#include <functional>
#include <string>

#include "client/framework/ServiceManager.h"
#include "engine/net/Http.h"
#include "engine/scene/Task.h"

namespace Telvo::Zuzi::QEL::RestApi::Protocol {

struct DevelopResponse;

using Text = std::string;
/// Called after a successful request. `responseCode` is the HTTP status.
using HttpSucceeded =
    std::function<void(int64_t responseCode, const engine::HttpHeaders& headers, const Text& text)>;
/// Called after a failed request. `responseCode` is the HTTP status, or 0 if there was no response.
using HttpFailed = std::function<void(int64_t responseCode, const Text& error)>;
using HttpReceived = std::function<void(const Text& text)>;

using SignedIn = std::function<void(const Text& accountId, const Text& token)>;
using Answered = std::function<void(const Text& text)>;
/// Called if the server refuses an account request, or if the request fails. After a refusal, `code` is the
/// error code in the server's response, and `message` is the whole response. After a failure, `code` is
/// RequestFailed, and `message` is the reason.
using Refused = std::function<void(int64_t responseCode, int32_t code, const Text& message)>;

/// Value of `code` in Refused if the request has failed: there was no response, it couldn't be read, or its
/// HTTP status was an error. As an unsigned number, this value is 0x80000001.
constexpr int32_t RequestFailed = -2147483647;

/// Sends requests to the product's own back end. Stores the key pair for signing them, the signed-in account
/// and the tenant, but only in memory.
///
/// _http() and _http_stream() return tasks that the caller starts. A task that is started on a component
/// stops with the component and calls no callback afterwards. Start it on App if it has to outlive the
/// component.
///
/// Each request ends with one call of either `onSuccessed` or `onFailed`. Failed requests aren't repeated,
/// with one exception: an account request is sent a second time if its signature had a wrong time. Any
/// callback may be null. Use this class on the main thread only; callbacks run there.
class IRestApiManager : public APPFramework::Protocol::IService {
public:
    static APPFramework::Core::ServiceReferenceAttribute Reference() { return {"RestApi", "http"}; }

    virtual void SetAppId(const Text& appId) = 0;
    virtual void SetAppSecretId(const Text& appSecretId) = 0;
    virtual void SetAccountId(const Text& accountId) = 0;
    virtual void SetToken(const Text& token) = 0;
    virtual void SetTenantId(const Text& tenantId) = 0;

    /// Sends a request with `reqHeaders` and headers for the tenant and the stage ("dev" or "online"). The
    /// body's type is JSON unless `reqHeaders` has a "Content-Type". The request isn't signed: to sign it,
    /// add a header with GetSignature(). `timeout` is in seconds; 0 means no timeout.
    ///
    /// If `vrCookie` is true, the request also contains the account and its token, so use this only for the
    /// product's own servers. Such a request fails if the user signs out before it has ended.
    virtual engine::Task<> _http(Text url, Text Method, Text param, engine::HttpHeaders reqHeaders,
                                 HttpSucceeded onSuccessed, HttpFailed onFailed, int timeout,
                                 bool vrCookie) = 0;
    /// Like _http(), but passes the response body to `onRecv` in pieces while it arrives, and an empty text
    /// to `onSuccessed`. No piece ends in the middle of a character.
    virtual engine::Task<> _http_stream(Text url, Text Method, Text param, engine::HttpHeaders reqHeaders,
                                        HttpSucceeded onSuccessed, HttpFailed onFailed, int timeout,
                                        bool vrCookie, HttpReceived onRecv) = 0;

    // The functions below that take callbacks start their request themselves and return immediately. A
    // sign-in also fetches the tenant, and fails without it. Later requests use the new account and tenant.

    /// Signs in with the cookie of the account service. If `anonymous` is true, ignores the cookie and signs
    /// in to a temporary account for this device.
    virtual void LoginTelvoTessera(const Text& accountCookie, SignedIn onSuccessed, Refused onFailed,
                                   bool anonymous) = 0;
    /// Fetches the id of the account's tenant, which all later requests send, and passes it to `onSuccessed`.
    virtual void GetTenant(Answered onSuccessed, Refused onFailed) = 0;
    /// Fetches the addresses of the proxies for the developers' sandbox. `onSuccessed` also gets responses
    /// with an error code, so check DevelopResponse::code.
    virtual void LoginDevelop(std::function<void(const DevelopResponse&)> onSuccessed, Refused onFailed) = 0;
    /// Returns "dev" or "online", depending on the RunVersion.
    virtual Text GetStage() const = 0;
    /// Asks the server to send a verification code to the phone. `onSuccessed` also gets responses with an
    /// error code, so check the response's text.
    virtual void SMSCodeLogin(const Text& phoneNum, Answered onSuccessed, Refused onFailed) = 0;
    /// Signs in with the verification code that was sent to the phone.
    virtual void VerifySMSCodeLogin(const Text& phoneNum, const Text& smsCode, SignedIn onSuccessed,
                                    Refused onFailed) = 0;
    /// Deletes the account of the signed-in user. `onSuccessed` also gets responses with an error code, so
    /// check the response's text.
    virtual void AccountCancel(Answered onSuccessed, Refused onFailed) = 0;

    /// Returns a signature of the request for the header "X-Qor-Signature". It's valid for 20 minutes.
    virtual Text GetSignature(const Text& url, const Text& method) = 0;
};

/// Static shortcuts: each function gets the IRestApiManager service and calls the same function there.
class RestApiManager {
    static auto Service() { return APPFramework::ServiceManager::Get<IRestApiManager>(); }

public:
    static void SetAppId(const Text& appId) { Service()->SetAppId(appId); }
    static void SetAppSecretId(const Text& appSecretId) { Service()->SetAppSecretId(appSecretId); }
    static void SetAccountId(const Text& accountId) { Service()->SetAccountId(accountId); }
    static void SetToken(const Text& token) { Service()->SetToken(token); }
    static void SetTenantId(const Text& tenantId) { Service()->SetTenantId(tenantId); }

    static engine::Task<> _http(Text url, Text Method, Text param, engine::HttpHeaders reqHeaders,
                                HttpSucceeded onSuccessed, HttpFailed onFailed, int timeout, bool vrCookie) {
        return Service()->_http(std::move(url), std::move(Method), std::move(param), std::move(reqHeaders),
                                std::move(onSuccessed), std::move(onFailed), timeout, vrCookie);
    }
    static engine::Task<> _http_stream(Text url, Text Method, Text param, engine::HttpHeaders reqHeaders,
                                       HttpSucceeded onSuccessed, HttpFailed onFailed, int timeout,
                                       bool vrCookie, HttpReceived onRecv) {
        return Service()->_http_stream(std::move(url), std::move(Method), std::move(param),
                                       std::move(reqHeaders), std::move(onSuccessed), std::move(onFailed),
                                       timeout, vrCookie, std::move(onRecv));
    }

    static void LoginTelvoTessera(const Text& accountCookie, SignedIn onSuccessed, Refused onFailed,
                                  bool anonymous) {
        Service()->LoginTelvoTessera(accountCookie, std::move(onSuccessed), std::move(onFailed), anonymous);
    }
    static void GetTenant(Answered onSuccessed, Refused onFailed) {
        Service()->GetTenant(std::move(onSuccessed), std::move(onFailed));
    }
    static void LoginDevelop(std::function<void(const DevelopResponse&)> onSuccessed, Refused onFailed) {
        Service()->LoginDevelop(std::move(onSuccessed), std::move(onFailed));
    }
    static Text GetStage() { return Service()->GetStage(); }
    static void SMSCodeLogin(const Text& phoneNum, Answered onSuccessed, Refused onFailed) {
        Service()->SMSCodeLogin(phoneNum, std::move(onSuccessed), std::move(onFailed));
    }
    static void VerifySMSCodeLogin(const Text& phoneNum, const Text& smsCode, SignedIn onSuccessed,
                                   Refused onFailed) {
        Service()->VerifySMSCodeLogin(phoneNum, smsCode, std::move(onSuccessed), std::move(onFailed));
    }
    static void AccountCancel(Answered onSuccessed, Refused onFailed) {
        Service()->AccountCancel(std::move(onSuccessed), std::move(onFailed));
    }
    static Text GetSignature(const Text& url, const Text& method) {
        return Service()->GetSignature(url, method);
    }
};

}  // namespace Telvo::Zuzi::QEL::RestApi::Protocol
