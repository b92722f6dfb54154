#pragma once

#include <string>

#include "client/entrance/login/EventCenter.h"
#include "client/framework/Service.h"

namespace Telvo::Zuzi::QEL::Login {

/// Who has signed in, as far as it is known. Secrets are among it.
struct VerifyResult {
    std::string displayName, userAvatar;
    /// The account service's session cookie.
    std::string kavro;
    /// The cookie comes from a web page.
    bool isWebKAVRO = false;
    /// What the worlds want to see. Both are empty until LoginRestAPI::Login() has succeeded.
    std::string vr_account_id, vr_token;

    void Set(std::string name, std::string avatar, std::string cookie, bool fromWeb, std::string accountId,
             std::string token) {
        *this = {std::move(name), std::move(avatar),    std::move(cookie),
                 fromWeb,         std::move(accountId), std::move(token)};
    }
    void Reset() { *this = {}; }

    bool operator==(const VerifyResult&) const = default;
};

/// Signs the user in. How it ends is told by the event center: OnLoginSucceed or OnLoginFail, after which
/// Login() may be called again.
class ILoginService : public APPFramework::Protocol::IService {
public:
    static APPFramework::Core::ServiceReferenceAttribute Reference() { return {"Login", "Login"}; }

    /// Asks the user in a window, where that is necessary.
    virtual void Login() = 0;
    /// Somebody is signed in, also since an earlier start. VerifyResult() may lack id and token then.
    virtual bool IsLogin() = 0;
    virtual void Logout() = 0;
    // Both live as long as the service.
    virtual QEL::Login::VerifyResult& VerifyResult() = 0;
    virtual QEL::Login::EventCenter& EventCenter() = 0;
};

}  // namespace Telvo::Zuzi::QEL::Login
