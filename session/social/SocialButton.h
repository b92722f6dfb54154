#pragma once

#include "client/ui/widgets/RedBtnBase.h"
#include "engine/ui/events/Handlers.h"

namespace Hotfix {

/// The button that opens and closes the panel with chats and friends. Its red dot is visible while there are
/// unread private messages or unanswered friend requests.
class SocialButton : public Telvo::Zuzi::QEL::UI::RedBtnBase, public engine::ui::ClickHandler {
public:
    void OnPointerClick(engine::ui::PointerData& data) override;
    void OnCreated() override;

    BOOST_DESCRIBE_CLASS(SocialButton, (RedBtnBase), (), (), ())

protected:
    /// Sets the topic of the messages after which the base class calls SetNew().
    void SetMsgStr() override;
    /// Shows or hides the red dot.
    void SetNew() override;
};

}  // namespace Hotfix
