#pragma once

#include <cstdint>
#include <functional>
#include <string>

namespace Telvo::Zuzi::QEL::Login {

/// Trades the account service's cookie for the account id and token that the worlds want to see.
class LoginRestAPI {
public:
    /// With `anonymous` it signs in this device instead of an account. Id and token stand in the service's
    /// VerifyResult() afterwards. Either callback may be left out; one of them is called once, unless the next
    /// Login() or Stop() comes first.
    static void Login(bool anonymous, std::function<void()> onSuccess,
                      std::function<void(const std::string& failure)> onFail);
    /// Whoever signs out isn't signed in by a late answer.
    static void Stop();

    /// The cookie as it is sent. A secret.
    static std::string LoginRestAPICookie();
    /// What `onFail` gets: JSON.
    static std::string LoginFailedFormat(int64_t status_code, int32_t error_code, const std::string& message,
                                         const std::string& error_tips);
};

}  // namespace Telvo::Zuzi::QEL::Login
