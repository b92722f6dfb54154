#pragma once

#include <functional>
#include <string>

#include "client/core/MessageNames.h"
#include "client/entrance/windows/Question.h"
#include "engine/scene/SceneObject.h"

namespace Hotfix {

/// Tells the user about the connection to the world server: with a notice while the connection is lost, with
/// a toast when it's back, and with a dialog if the user has to decide whether to sign in again.
class ConnectionNotices : public engine::Component {
public:
    using Action = std::function<void()>;

    /// Returns the reason why the server has refused a login, as a text for the user. Empty if the server
    /// couldn't be reached. `failure` is the text that comes with the core event "LoginFailed".
    static std::string RefusalText(const std::string& failure);

    /// Returns whether the notice about a lost connection is shown.
    bool ShowsConnectionLost() const { return m_isConnectionLost; }

    /// Tells the user that the account has signed in elsewhere. Calls `comeBack` if they want to go on here.
    void OfferToSignInAgain(Action comeBack);
    /// Shows `refusal`, the server's reason for refusing a login. Calls `tryAgain` when the user wants that.
    void OfferToTryAgain(const std::string& refusal, Action tryAgain);

    void OnCreated() override;

    BOOST_DESCRIBE_CLASS(ConnectionNotices, (engine::Component), (), (), ())

private:
    using CoreEvent = Telvo::Zuzi::QEL::MetaCore::Message::CoreEvent;

    void OnCoreEvent(const std::shared_ptr<CoreEvent>& event);
    void SetConnectionLost(bool lost);
    void ShowLostNotice();
    void HideLostNotice();

    /// Whether to show the notice about the lost connection. It may still be loading.
    bool m_isConnectionLost = false;
    engine::Ref<engine::SceneObject> m_notice;
    Telvo::Vask::Internal::UI::Question m_loginQuestion;
};

}  // namespace Hotfix
