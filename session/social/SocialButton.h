#pragma once

#include "client/ui/widgets/RedBtnBase.h"
#include "engine/ui/events/Handlers.h"

namespace Hotfix {

/// Opens the panel with talks and friends, or closes it. Has a red dot while a private message is unread or
/// somebody waits for an answer.
class SocialButton : public Telvo::Zuzi::QEL::UI::RedBtnBase, public engine::ui::ClickHandler {
public:
    void OnPointerClick(engine::ui::PointerData& data) override;
    void OnCreated() override;

    BOOST_DESCRIBE_CLASS(SocialButton, (RedBtnBase), (), (), ())

protected:
    void SetMsgStr() override;
    void SetNew() override;
};

}  // namespace Hotfix
