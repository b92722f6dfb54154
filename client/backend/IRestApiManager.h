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
/// `responseCode` is the HTTP status.
using HttpSucceeded =
    std::function<void(int64_t responseCode, const engine::HttpHeaders& headers, const Text& text)>;
/// `responseCode` is 0 when no answer came.
using HttpFailed = std::function<void(int64_t responseCode, const Text& error)>;
using HttpReceived = std::function<void(const Text& text)>;

using SignedIn = std::function<void(const Text& accountId, const Text& token)>;
using Answered = std::function<void(const Text& text)>;
/// `code` is the server's own, with its whole answer as the message, or RequestFailed.
using Refused = std::function<void(int64_t responseCode, int32_t code, const Text& message)>;

/// No answer, an HTTP error, or an answer that can't be read: 0x80000001 as others write it.
constexpr int32_t RequestFailed = -2147483647;

/// The way to the product's own back end. Holds the key pair, who is signed in and the tenant, in memory
/// only.
///
/// Requests are tasks: the component that asks runs them, and hears nothing after its end; on App they outlive
/// it. Each is sent once and reported once, through one of its callbacks on the main thread; any callback may
/// be left out. Main thread only.
class IRestApiManager : public APPFramework::Protocol::IService {
public:
    static APPFramework::Core::ServiceReferenceAttribute Reference() { return {"RestApi", "http"}; }

    virtual void SetAppId(const Text& appId) = 0;
    virtual void SetAppSecretId(const Text& appSecretId) = 0;
    virtual void SetAccountId(const Text& accountId) = 0;
    virtual void SetToken(const Text& token) = 0;
    virtual void SetTenantId(const Text& tenantId) = 0;

    /// Adds the tenant, the stage and, with `vrCookie`, the login to the caller's headers; a body counts as
    /// JSON unless they say otherwise. Never signs: see GetSignature(). `timeout` in seconds, 0 for none.
    ///
    /// With `vrCookie` the url has to be one of our own servers, which may see the login. The request fails
    /// when its user has signed out before its end.
    virtual engine::Task<> _http(Text url, Text Method, Text param, engine::HttpHeaders reqHeaders,
                                 HttpSucceeded onSuccessed, HttpFailed onFailed, int timeout,
                                 bool vrCookie) = 0;
    /// The same, but the body goes to `onRecv` as it comes, in whole characters, and `onSuccessed` gets none.
    virtual engine::Task<> _http_stream(Text url, Text Method, Text param, engine::HttpHeaders reqHeaders,
                                        HttpSucceeded onSuccessed, HttpFailed onFailed, int timeout,
                                        bool vrCookie, HttpReceived onRecv) = 0;

    // Each of these sends one request and returns at once. Who signs in is remembered for all later requests,
    // and so is the tenant, without which no sign-in succeeds.

    /// With the account service's cookie, or without an account for this device.
    virtual void LoginTelvoTessera(const Text& passCookie, SignedIn onSuccessed, Refused onFailed,
                                   bool anonymous) = 0;
    virtual void GetTenant(Answered onSuccessed, Refused onFailed) = 0;
    /// The proxies of the developers' sandbox. The caller checks the answer's code.
    virtual void LoginDevelop(std::function<void(const DevelopResponse&)> onSuccessed, Refused onFailed) = 0;
    /// "dev" or "online".
    virtual Text GetStage() const = 0;
    /// Has a code sent to the phone. The caller reads from the answer whether it was.
    virtual void SMSCodeLogin(const Text& phoneNum, Answered onSuccessed, Refused onFailed) = 0;
    virtual void VerifySMSCodeLogin(const Text& phoneNum, const Text& smsCode, SignedIn onSuccessed,
                                    Refused onFailed) = 0;
    /// Deletes the account of who is signed in. The caller reads the outcome from the answer.
    virtual void AccountCancel(Answered onSuccessed, Refused onFailed) = 0;

    /// The value for the header "X-Qor-Signature", good for 20 minutes.
    virtual Text GetSignature(const Text& url, const Text& method) = 0;
};

/// The service as most callers use it: every call fetches it from the registry.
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

    static void LoginTelvoTessera(const Text& passCookie, SignedIn onSuccessed, Refused onFailed,
                                  bool anonymous) {
        Service()->LoginTelvoTessera(passCookie, std::move(onSuccessed), std::move(onFailed), anonymous);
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
