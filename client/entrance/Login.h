#pragma once

#include <cstdint>
#include <string>

#include "engine/scene/Task.h"

namespace Telvo::Zuzi::QEL::RestApi::Protocol {
struct DevelopResponse;
}

namespace Telvo::Zuzi::QEL::MetaEntrance {

/// The steps between signing in with an account and logging in to the world server. Called by the session
/// module, which the client downloads.
class Login {
public:
    // Messages about the last failed sign-in. `errorTips` is for the user, `errorTipsReal` for the log.
    static inline std::string errorTips, errorTipsReal;

    // --- Sign-in and sign-out

    /// Stores the account. Doesn't log in to the world server: the caller does that with
    /// CheckLoginGameServer().
    static void OnLoginSucceed(const std::string& accountID, const std::string& token);
    static void OnLoginFail(int32_t resultCode, const std::string& resultMsg);
    static void OnLogout();
    /// Tells the host application that the user has signed in or out.
    static void OnLoginStatusChanged();

    // --- Login to the world server

    /// Logs in to the world server, unless the account still needs an invitation.
    static void CheckLoginGameServer();
    /// Asks the back end whether the account still needs an invitation. If not, logs in to the world server.
    static void CheckInviteCode();
    /// Logs in to the world server. In the developers' sandbox, lets the user choose a server first.
    static void LoginGameServer();

private:
    static void ChooseDevelopServer(const RestApi::Protocol::DevelopResponse& response);
};

/// Functions with which downloaded modules start and stop the account service.
class Account {
public:
    static void Init();
    static void UnInit();
};

}  // namespace Telvo::Zuzi::QEL::MetaEntrance
