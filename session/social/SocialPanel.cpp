#include "session/social/SocialPanel.h"

#include "client/ui/UIManager.h"
#include "session/TextField.h"
#include "session/User.h"
#include "session/social/Contacts.h"
#include "session/social/Talks.h"

namespace Hotfix {

using namespace Telvo::Zuzi::QEL;
using UI::UIManager;

namespace {

constexpr const char* Path = "UI/SocialPanel.prefab";

}  // namespace

engine::Maybe<SocialPanel> SocialPanel::Find() {
    const auto view = UIManager::Instance()->GetPanel(Path);
    return view && view->Owner().Active() ? view->GetComponent<SocialPanel>() : nullptr;
}

/// Opens the panel, and then calls `choosePage` with it.
void SocialPanel::Open(std::function<void(SocialPanel&)> choosePage) {
    const auto onOpened = [choosePage = std::move(choosePage)](engine::Maybe<UI::BaseUI> view) {
        if (!view) return;
        const auto panel = view->GetComponent<SocialPanel>();
        // Clear the search field of the friends page: the last search would hide new friend requests.
        SetTextIn(*panel->friends->wanted, "");
        choosePage(*panel);
    };
    UIManager::Instance()->OpenPanel(Path, onOpened);
}

void SocialPanel::Open() {
    Open([](SocialPanel& panel) {
        // Go back to the page with the tabs first. On a hidden page, the tabs aren't in their toggle group,
        // so switching one on wouldn't switch off the other.
        panel.Back();
        const bool hasOnlyRequests =
            UserPart<Talks>().UnreadCount() == 0 && !UserPart<Contacts>().Requests().empty();
        const auto& tab = hasOnlyRequests ? panel.friendsTab : panel.talksTab;
        tab->SetIsOn(true);
    });
}

void SocialPanel::OpenTalk(uint64_t playerId, const std::string& name) {
    Open([=](SocialPanel& panel) { panel.ShowTalk({.playerId = playerId}, name); });
}

void SocialPanel::Close() { UIManager::Instance()->Close(&Owner()); }

void SocialPanel::OnCreated() {
    talksTab->onValueChanged += {this, [this](bool on) { talks->Owner().SetActive(on); }};
    friendsTab->onValueChanged += {this, [this](bool on) { friends->Owner().SetActive(on); }};
    UserPart<Talks>().onChanged += {this, &SocialPanel::UpdateRedDots};
    UserPart<Contacts>().onChanged += {this, &SocialPanel::UpdateRedDots};
    UpdateRedDots();
}

void SocialPanel::UpdateRedDots() {
    talksDot->SetActive(UserPart<Talks>().UnreadCount() > 0);
    friendsDot->SetActive(!UserPart<Contacts>().Requests().empty());
    friendsTab->Owner().SetActive(Contacts::AreShownInSpace());
}

void SocialPanel::ShowPage(const engine::SceneObject& page) {
    for (engine::SceneObject* each : {home.Get(), &talk->Owner(), &person->Owner()})
        each->SetActive(each == &page);
}

void SocialPanel::ShowTalk(const Partner& partner, const std::string& name) {
    ShowPage(talk->Owner());
    talk->Show(partner, name);
}

void SocialPanel::ShowFriend(uint64_t playerId) {
    ShowPage(person->Owner());
    person->Show(playerId);
}

void SocialPanel::Back() { ShowPage(*home); }

}  // namespace Hotfix
