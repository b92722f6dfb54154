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

void FriendPage::Show(uint64_t playerId) {
    m_playerId = playerId;
    // Clear the previous friend's note. Refresh() then shows the note for this one.
    m_savedNote.clear();
    SetTextIn(*note, m_savedNote);
    Refresh();
}

void FriendPage::Refresh() {
    const auto friendInfo = UserPart<Contacts>().FindFriend(m_playerId);
    // Leave the page if the friendship has ended.
    if (!friendInfo) {
        Owner().GetComponentAbove<SocialPanel>()->Back();
        return;
    }

    face->Show(m_playerId, friendInfo->UserName, friendInfo->IsOnline);
    SetTruncatedText(*name, friendInfo->UserName);
    state->SetText(Localization::Get(friendInfo->IsOnline ? "friend_online" : "friend_offline"));

    // The server may have sent a new note. Show it, unless the user is editing the old one: then the field
    // has another text.
    const std::string previousNote = std::exchange(m_savedNote, friendInfo->Note);
    const bool hasNewNote = m_savedNote != previousNote;
    if (hasNewNote && TextIn(*note) == previousNote) SetTextIn(*note, m_savedNote);
}

void FriendPage::OnFrame() { LimitLength(*note, Contacts::LongestNote); }

void FriendPage::OnDisabled() {
    // In a headset, the user may not have finished the last word of the note.
    CommitComposition(*note);
    // SaveNote() needs Contacts, which may be destroyed before this page when the application ends.
    if (engine::Scenes::Get().FindFirst<Contacts>()) SaveNote();
    m_removalQuestion.Close();
}

void FriendPage::SaveNote() {
    const auto friendInfo = UserPart<Contacts>().FindFriend(m_playerId);
    const std::string text = OneLine(TextIn(*note), Contacts::LongestNote);
    const bool hasChanged = friendInfo && friendInfo->Note != text;
    if (hasChanged) UserPart<Contacts>().SetNote(m_playerId, text);
}

/// Opens the chat with the friend. The button "Write" calls this.
void FriendPage::Write() {
    const std::string displayName = UserPart<Contacts>().DisplayName(m_playerId);
    Owner().GetComponentAbove<SocialPanel>()->ShowTalk({.playerId = m_playerId}, displayName);
}

void FriendPage::AskToRemove() {
    const std::string friendName = ToastText(UserPart<Contacts>().DisplayName(m_playerId));
    const std::string text = Localization::Get("friend_remove_text", friendName);
    const auto onAnswer = [playerId = m_playerId](bool confirmed) {
        if (confirmed) UserPart<Contacts>().Remove(playerId);
    };
    const std::string title = Localization::Get("friend_remove");
    const std::string cancel = Localization::Get("friend_keep");
    const std::string confirm = Localization::Get("friend_remove_yes");
    m_removalQuestion.Ask(title, text, cancel, confirm, onAnswer);
    // Show the friend's name literally, even if it looks like markup.
    m_removalQuestion->ContentTxtPro()->SetMarkup(false);
}

}  // namespace Hotfix
