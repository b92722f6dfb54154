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

void SocialPanel::Open(std::function<void(SocialPanel&)> show) {
    UIManager::Instance()->OpenPanel(Path, [show = std::move(show)](engine::Maybe<UI::BaseUI> view) {
        if (!view) return;
        // An old search would hide who waits for an answer.
        SetTextIn(*view->GetComponent<SocialPanel>()->friends->wanted, "");
        show(*view->GetComponent<SocialPanel>());
    });
}

void SocialPanel::Open() {
    Open([](SocialPanel& panel) {
        // First, since a tab that can't be seen belongs to no group, and leaves the other one on.
        panel.Back();
        const bool wanted = Model<Talks>().Unread() == 0 && !Model<Contacts>().Requests().empty();
        (wanted ? panel.friendsTab : panel.talksTab)->SetIsOn(true);
    });
}

void SocialPanel::OpenTalk(uint64_t role, const std::string& name) {
    Open([=](SocialPanel& panel) { panel.ShowTalk({role, ""}, name); });
}

void SocialPanel::Close() { UIManager::Instance()->Close(&Owner()); }

void SocialPanel::OnCreated() {
    talksTab->onValueChanged += {this, [this](bool on) { talks->Owner().SetActive(on); }};
    friendsTab->onValueChanged += {this, [this](bool on) { friends->Owner().SetActive(on); }};
    Model<Talks>().onChanged += {this, &SocialPanel::ShowDots};
    Model<Contacts>().onChanged += {this, &SocialPanel::ShowDots};
    ShowDots();
}

void SocialPanel::ShowDots() {
    talksDot->SetActive(Model<Talks>().Unread() > 0);
    friendsDot->SetActive(!Model<Contacts>().Requests().empty());
    friendsTab->Owner().SetActive(Contacts::AreOffered());
}

void SocialPanel::ShowPage(const engine::SceneObject& page) {
    for (engine::SceneObject* each : {home.Get(), &talk->Owner(), &person->Owner()})
        each->SetActive(each == &page);
}

void SocialPanel::ShowTalk(const Partner& partner, const std::string& name) {
    ShowPage(talk->Owner());
    talk->Show(partner, name);
}

void SocialPanel::ShowFriend(uint64_t role) {
    ShowPage(person->Owner());
    person->Show(role);
}

void SocialPanel::Back() { ShowPage(*home); }

}  // namespace Hotfix
