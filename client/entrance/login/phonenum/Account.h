#pragma once

#include "client/entrance/login/EventCenter.h"

namespace Telvo::Zuzi::QEL::Login::PhoneNum {

/// Stands between the event center of the sign-in service and the back end, and keeps the account in the
/// device's protected store.
class Account {
public:
    /// Where the store has them.
    static constexpr const char *local_account_id = "account_id", *local_token = "token";

    static void Init();
    static void UnInit();
    static void OnLoginSucceed(const std::string& accountId, const std::string& token);
    static void Logout();
    static bool IsLogin();

private:
    /// Owns the handler, so that it is found again.
    static Account self;

    void OnLoginEvent(EventType type, const engine::Payload& payload);
    static void RequestCode(const std::string& phoneNumber);
    static void VerifyCode(const std::string& phoneNumber, const std::string& code);
};

}  // namespace Telvo::Zuzi::QEL::Login::PhoneNum
