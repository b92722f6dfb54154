#include "session/social/SocialButton.h"

#include "session/User.h"
#include "session/social/Contacts.h"
#include "session/social/SocialPanel.h"
#include "session/social/Talks.h"

namespace Hotfix {

void SocialButton::OnCreated() {
    RedBtnBase::OnCreated();
    // The base class calls SetNew() for each message on this topic.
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
