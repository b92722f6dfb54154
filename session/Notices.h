#pragma once

#include <functional>
#include <string>

#include "client/core/MessageNames.h"
#include "client/entrance/windows/Question.h"
#include "engine/scene/SceneObject.h"

namespace Hotfix {

/// Tells the user what becomes of the connection: a notice for as long as the line is lost, a toast when
/// it is back, and a question where the session can't go on by itself.
class Notices : public engine::Component {
public:
    using Action = std::function<void()>;

    /// Why the servers let nobody in, for the user, from what the core event of a failed login brings. Empty
    /// when they weren't even reached.
    static std::string RefusalIn(const std::string& failure);

    /// Whether the notice of a lost line stands.
    bool TellsOfLostLine() const { return m_lost; }

    /// The account is in use elsewhere.
    void OfferToComeBack(Action comeBack);
    void OfferToTryAgain(const std::string& refusal, Action tryAgain);

    void OnCreated() override;

    BOOST_DESCRIBE_CLASS(Notices, (engine::Component), (), (), ())

private:
    using CoreEvent = Telvo::Zuzi::QEL::MetaCore::Message::CoreEvent;

    void OnCoreEvent(const std::shared_ptr<CoreEvent>& event);
    void TellLine(bool lost);
    void ShowLost();
    void HideLost();

    bool m_lost = false;
    engine::Ref<engine::SceneObject> m_notice;
    Telvo::Vask::Internal::UI::Question m_question;
};

}  // namespace Hotfix
