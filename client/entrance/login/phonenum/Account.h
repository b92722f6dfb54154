#pragma once

#include "client/entrance/login/EventCenter.h"

namespace Telvo::Zuzi::QEL::Login::PhoneNum {

/// Handles the login service's events by sending requests to the back end. Keeps the account in the device's
/// protected store.
class Account {
public:
    /// Keys of the account id and of the token in the protected store.
    static constexpr const char *local_account_id = "account_id", *local_token = "token";

    static void Init();
    static void UnInit();
    /// Stores the account in the login service's VerifyResult(), reports the sign-in, and remembers the
    /// account on this device for the next start.
    static void OnLoginSucceed(const std::string& accountId, const std::string& token);
    static void Logout();
    static bool IsLogin();

private:
    /// Owner of the event handler. UnInit() needs the same object again to remove the handler.
    static Account s_instance;

    void OnLoginEvent(EventType type, const engine::Payload& payload);
    static void RequestCode(const std::string& phoneNumber);
    static void VerifyCode(const std::string& phoneNumber, const std::string& code);
};

}  // namespace Telvo::Zuzi::QEL::Login::PhoneNum
