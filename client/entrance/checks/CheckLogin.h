#pragma once

#include "client/entrance/checks/LoginErrorWindow.h"
#include "client/entrance/login/ILoginService.h"
#include "client/framework/CheckProcedure.h"

namespace Telvo::Zuzi::QEL::MetaEntrance {

/// Ends once somebody is signed in, and asks whoever isn't. A failure is told, and the user tries again.
class CheckLogin final : public APPFramework::Utility::CheckProcedure,
                         public std::enable_shared_from_this<CheckLogin> {
public:
    /// Asks at once.
    static std::shared_ptr<CheckLogin> Create();
    ~CheckLogin() override { RemoveListener(); }
    /// Whether the server has said no, for good. Takes what "OnLoginFail" brings.
    static bool IsRefusal(const std::string& failure);

    bool IsFail() const { return !errorMessage.empty(); }
    void RemoveListener();

    /// Of the last failure: JSON, or words; empty when the user has closed the sign-in.
    std::string errorMessage;

private:
    void OnLoginEvent(QEL::Login::EventType eventType, const engine::Payload& data);

    std::shared_ptr<QEL::Login::ILoginService> m_service;
    LoginErrorWindow m_error;
    /// What is under way was begun by a visitor.
    bool m_asVisitor = false;
};

}  // namespace Telvo::Zuzi::QEL::MetaEntrance
