#include "session/social/SocialButton.h"

#include "session/User.h"
#include "session/social/Contacts.h"
#include "session/social/SocialPanel.h"
#include "session/social/Talks.h"

namespace Hotfix {

void SocialButton::OnCreated() {
    RedBtnBase::OnCreated();
    const auto tell = [this] { engine::MessageBus::Get().Post(_redMsgStr); };
    UserPart<Talks>().onChanged += {this, tell};
    UserPart<Contacts>().onChanged += {this, tell};
}

void SocialButton::SetMsgStr() { _redMsgStr = "SocialNews"; }

void SocialButton::SetNew() {
    _redDot->SetActive(UserPart<Talks>().UnreadCount() > 0 || !UserPart<Contacts>().Requests().empty());
}

void SocialButton::OnPointerClick(engine::ui::PointerData&) {
    if (const auto panel = SocialPanel::Find())
        panel->Close();
    else
        SocialPanel::Open();
}

}  // namespace Hotfix
