#pragma once

#include <cstdint>
#include <functional>
#include <string>

namespace Telvo::Zuzi::QEL::Login {

/// Exchanges the account service's cookie for the account id and token that the worlds require.
class LoginRestAPI {
public:
    /// Requests the account id and the token, and stores them in the login service's VerifyResult(). If
    /// `anonymous` is true, signs in this device as a visitor instead of the account. Afterwards calls one of
    /// the callbacks, which may be null. Calls neither if Login() or Stop() is called before the response
    /// arrives.
    static void Login(bool anonymous, std::function<void()> onSuccess,
                      std::function<void(const std::string& failure)> onFail);
    /// Cancels Login(). Call this when the user signs out. Otherwise, a late response could sign the user in
    /// again.
    static void Stop();

    /// Returns the account service's cookie as it's sent to the server: "name=value". It's a secret.
    static std::string LoginRestAPICookie();
    /// Returns the error as JSON text, in the form that Login() passes to `onFail`.
    static std::string LoginFailedFormat(int64_t status_code, int32_t error_code, const std::string& message,
                                         const std::string& error_tips);
};

}  // namespace Telvo::Zuzi::QEL::Login
