#pragma once

#include "client/entrance/checks/LoginErrorWindow.h"
#include "client/entrance/login/ILoginService.h"
#include "client/framework/CheckProcedure.h"

namespace Telvo::Zuzi::QEL::MetaEntrance {

/// Signs the user in. The check ends when the user is signed in, or at once if they already were. After a
/// failure, it shows the reason and lets the user try again.
class CheckLogin final : public APPFramework::Utility::CheckProcedure,
                         public std::enable_shared_from_this<CheckLogin> {
public:
    /// Creates the check. If no user is signed in, starts the sign-in.
    static std::shared_ptr<CheckLogin> Create();
    ~CheckLogin() override { RemoveListener(); }
    /// Returns whether the server has refused the sign-in, so that another attempt would fail, too. `failure`
    /// is the text of the event OnLoginFail.
    static bool IsRefusal(const std::string& failure);

    bool IsFail() const { return !errorMessage.empty(); }
    void RemoveListener();

    /// Message about the last failure, as JSON or plain text. Empty after a success, or if the user has
    /// closed the login window.
    std::string errorMessage;

private:
    void OnLoginEvent(QEL::Login::EventType eventType, const engine::Payload& data);
    void OnSuccess();
    void OnFailure(const engine::Payload& data);

    std::shared_ptr<QEL::Login::ILoginService> m_service;
    LoginErrorWindow m_error;
    /// Whether the current sign-in is that of a visitor, who has no account.
    bool m_isVisitorSignIn = false;
};

}  // namespace Telvo::Zuzi::QEL::MetaEntrance
