#include "session/social/SocialButton.h"

#include "session/User.h"
#include "session/social/Contacts.h"
#include "session/social/SocialPanel.h"
#include "session/social/Talks.h"

namespace Hotfix {

void SocialButton::OnCreated() {
    RedBtnBase::OnCreated();
    // This message makes the base class call SetNew(), which updates the dot.
    const auto updateRedDot = [this] { engine::MessageBus::Get().Post(_redMsgStr); };
    UserPart<Talks>().onChanged += {this, updateRedDot};
    UserPart<Contacts>().onChanged += {this, updateRedDot};
}

void SocialButton::SetMsgStr() { _redMsgStr = "SocialNews"; }

void SocialButton::SetNew() {
    const bool hasNews = UserPart<Talks>().UnreadCount() > 0 || !UserPart<Contacts>().Requests().empty();
    _redDot->SetActive(hasNews);
}

void SocialButton::OnPointerClick(engine::ui::PointerData&) {
    if (const auto panel = SocialPanel::Find())
        panel->Close();
    else
        SocialPanel::Open();
}

}  // namespace Hotfix
