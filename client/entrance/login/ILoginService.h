#pragma once

#include <string>

#include "client/entrance/login/EventCenter.h"
#include "client/framework/Service.h"

namespace Telvo::Zuzi::QEL::Login {

/// Data about the user who has signed in. Contains secrets.
struct VerifyResult {
    std::string displayName, userAvatar;
    /// The account service's session cookie.
    std::string kavro;
    /// Whether the session cookie `kavro` comes from a sign-in on a web page.
    bool isWebKAVRO = false;
    /// Account id and token with which the client logs in to the worlds. Both are empty until
    /// LoginRestAPI::Login() has succeeded.
    std::string vr_account_id, vr_token;

    void Set(std::string name, std::string avatar, std::string cookie, bool fromWeb, std::string accountId,
             std::string token) {
        *this = {std::move(name), std::move(avatar),    std::move(cookie),
                 fromWeb,         std::move(accountId), std::move(token)};
    }
    void Reset() { *this = {}; }

    bool operator==(const VerifyResult&) const = default;
};

/// Signs the user in and out. The event center reports the result of a sign-in as OnLoginSucceed or
/// OnLoginFail. Login() may be called again after that.
class ILoginService : public APPFramework::Protocol::IService {
public:
    static APPFramework::Core::ServiceReferenceAttribute Reference() { return {"Login", "Login"}; }

    /// Starts to sign the user in. Opens a window if the user has to enter something.
    virtual void Login() = 0;
    /// Returns whether a user is signed in. If they signed in during an earlier run of the client,
    /// VerifyResult() may not contain an account id and a token yet.
    virtual bool IsLogin() = 0;
    virtual void Logout() = 0;
    // The next two functions return references that stay valid as long as the service exists.
    virtual QEL::Login::VerifyResult& VerifyResult() = 0;
    virtual QEL::Login::EventCenter& EventCenter() = 0;
};

}  // namespace Telvo::Zuzi::QEL::Login
