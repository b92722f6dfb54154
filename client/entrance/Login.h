#pragma once

#include <cstdint>
#include <string>

#include "engine/scene/Task.h"

namespace Telvo::Zuzi::QEL::RestApi::Protocol {
struct DevelopResponse;
}

namespace Telvo::Zuzi::QEL::MetaEntrance {

/// From the account's sign-in to the world login. The session module calls these.
class Login {
public:
    // Of the last account that could not sign in: for the user, and for the log.
    static inline std::string errorTips, errorTipsReal;

    // --- The outcome of a sign-in

    static void OnLoginSucceed(const std::string& accountID, const std::string& token);
    static void OnLoginFail(int32_t resultCode, const std::string& resultMsg);
    static void OnLogout();
    /// Tells the application around this one.
    static void OnLoginStatusChanged();

    // --- Into the worlds

    /// Logs in to the world unless the account still needs an invitation.
    static void CheckLoginGameServer();
    static void CheckInviteCode();
    static void LoginGameServer();

private:
    static void ChooseDevelopServer(const RestApi::Protocol::DevelopResponse& response);
};

/// The account service's beginning and end, for the session module.
class Account {
public:
    static void Init();
    static void UnInit();
};

}  // namespace Telvo::Zuzi::QEL::MetaEntrance
