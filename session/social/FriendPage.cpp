#include "session/social/FriendPage.h"

#include "client/core/Localization.h"
#include "session/TextField.h"
#include "session/User.h"
#include "session/social/Contacts.h"
#include "session/social/PlainText.h"
#include "session/social/SocialPanel.h"
#include "session/social/Wording.h"

namespace Hotfix {

using Telvo::Zuzi::QEL::MetaCore::Localization;

void FriendPage::OnCreated() {
    UserPart<Contacts>().onChanged += {this, [this] {
                                           if (Owner().Active()) Refresh();
                                       }};
    if (const auto field = note->GetComponent<engine::ui::InputField>())
        field->onSubmit += {this, [this](const std::string&) { SaveNote(); }};
}

void FriendPage::Show(uint64_t role) {
    m_role = role;
    m_note.clear();
    SetTextIn(*note, m_note);
    Refresh();
}

void FriendPage::Refresh() {
    const auto known = UserPart<Contacts>().FindFriend(m_role);
    // Leave the page if the friendship has ended.
    if (!known) return Owner().GetComponentAbove<SocialPanel>()->Back();
    face->Show(m_role, known->UserName, known->IsOnline);
    SetTruncatedText(*name, known->UserName);
    state->SetText(Localization::Get(known->IsOnline ? "friend_online" : "friend_offline"));
    // The server may send the latest note only now. Show it, unless the user has edited the field.
    const std::string last = std::exchange(m_note, known->Note);
    if (m_note != last && TextIn(*note) == last) SetTextIn(*note, m_note);
}

void FriendPage::OnFrame() { LimitLength(*note, Contacts::LongestNote); }

void FriendPage::OnDisabled() {
    CommitComposition(*note);
    // When the application ends, Contacts may be destroyed before this page.
    if (engine::Scenes::Get().FindFirst<Contacts>()) SaveNote();
    m_question.Close();
}

void FriendPage::SaveNote() {
    const auto known = UserPart<Contacts>().FindFriend(m_role);
    const std::string text = OneLine(TextIn(*note), Contacts::LongestNote);
    if (known && known->Note != text) UserPart<Contacts>().SetNote(m_role, text);
}

void FriendPage::Write() {
    const std::string called = UserPart<Contacts>().DisplayName(m_role);
    Owner().GetComponentAbove<SocialPanel>()->ShowTalk({m_role, ""}, called);
}

void FriendPage::AskToRemove() {
    m_question.Ask(
        Localization::Get("friend_remove"),
        Localization::Get("friend_remove_text", ToastText(UserPart<Contacts>().DisplayName(m_role))),
        Localization::Get("friend_keep"), Localization::Get("friend_remove_yes"),
        [role = m_role](bool confirmed) {
            if (confirmed) UserPart<Contacts>().Remove(role);
        });
    m_question->ContentTxtPro()->SetMarkup(false);
}

}  // namespace Hotfix
