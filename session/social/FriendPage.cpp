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
    const auto onContactsChanged = [this] {
        if (Owner().Active()) Refresh();
    };
    UserPart<Contacts>().onChanged += {this, onContactsChanged};
    // Headsets have a VrInputField instead.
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
    if (!known) {
        Owner().GetComponentAbove<SocialPanel>()->Back();
        return;
    }

    face->Show(m_role, known->UserName, known->IsOnline);
    SetTruncatedText(*name, known->UserName);
    state->SetText(Localization::Get(known->IsOnline ? "friend_online" : "friend_offline"));

    // The server may send the latest note only now. Show it, unless the user has edited the field.
    const std::string previousNote = std::exchange(m_note, known->Note);
    const bool hasNewNote = m_note != previousNote;
    if (hasNewNote && TextIn(*note) == previousNote) SetTextIn(*note, m_note);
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
    const bool hasChanged = known && known->Note != text;
    if (hasChanged) UserPart<Contacts>().SetNote(m_role, text);
}

void FriendPage::Write() {
    const std::string called = UserPart<Contacts>().DisplayName(m_role);
    Owner().GetComponentAbove<SocialPanel>()->ShowTalk({m_role, ""}, called);
}

void FriendPage::AskToRemove() {
    const std::string text =
        Localization::Get("friend_remove_text", ToastText(UserPart<Contacts>().DisplayName(m_role)));
    const auto onAnswer = [role = m_role](bool confirmed) {
        if (confirmed) UserPart<Contacts>().Remove(role);
    };
    m_question.Ask(Localization::Get("friend_remove"), text, Localization::Get("friend_keep"),
                   Localization::Get("friend_remove_yes"), onAnswer);
    // The friend's name may look like markup.
    m_question->ContentTxtPro()->SetMarkup(false);
}

}  // namespace Hotfix
