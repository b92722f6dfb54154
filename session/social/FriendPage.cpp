#include "session/social/FriendPage.h"

#include "client/core/Localization.h"
#include "session/TextField.h"
#include "session/User.h"
#include "session/social/Contacts.h"
#include "session/social/Plain.h"
#include "session/social/SocialPanel.h"
#include "session/social/Wording.h"

namespace Hotfix {

using Telvo::Zuzi::QEL::MetaCore::Localization;

void FriendPage::OnCreated() {
    Model<Contacts>().onChanged += {this, [this] {
                                        if (Owner().Active()) Fill();
                                    }};
    if (const auto field = note->GetComponent<engine::ui::InputField>())
        field->onSubmit += {this, [this](const std::string&) { KeepNote(); }};
}

void FriendPage::Show(uint64_t role) {
    m_role = role;
    m_note.clear();
    SetTextIn(*note, m_note);
    Fill();
}

void FriendPage::Fill() {
    const auto known = Model<Contacts>().FindFriend(m_role);
    // The friendship has ended.
    if (!known) return Owner().GetComponentAbove<SocialPanel>()->Back();
    face->Show(m_role, known->UserName, known->IsOnline);
    SetLine(*name, known->UserName);
    state->SetText(Localization::Get(known->IsOnline ? "friend_online" : "friend_offline"));
    // The world may tell the last note only now. Whoever writes another one goes on.
    const std::string last = std::exchange(m_note, known->Note);
    if (m_note != last && TextIn(*note) == last) SetTextIn(*note, m_note);
}

void FriendPage::OnFrame() { HoldLength(*note, Contacts::LongestNote); }

void FriendPage::OnDisabled() {
    FinishWord(*note);
    // At the end of everything they may be gone.
    if (engine::Scenes::Get().FindFirst<Contacts>()) KeepNote();
    m_question.Close();
}

void FriendPage::KeepNote() {
    const auto known = Model<Contacts>().FindFriend(m_role);
    const std::string text = OneLine(TextIn(*note), Contacts::LongestNote);
    if (known && known->Note != text) Model<Contacts>().SetNote(m_role, text);
}

void FriendPage::Write() {
    const std::string called = Model<Contacts>().NameOf(m_role);
    Owner().GetComponentAbove<SocialPanel>()->ShowTalk({m_role, ""}, called);
}

void FriendPage::AskToRemove() {
    m_question.Ask(Localization::Get("friend_remove"),
                   Localization::Get("friend_remove_text", ForToast(Model<Contacts>().NameOf(m_role))),
                   Localization::Get("friend_keep"), Localization::Get("friend_remove_yes"),
                   [role = m_role](bool confirmed) {
                       if (confirmed) Model<Contacts>().Remove(role);
                   });
    m_question->ContentTxtPro()->SetMarkup(false);
}

}  // namespace Hotfix
