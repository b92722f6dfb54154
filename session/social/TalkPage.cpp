#include "session/social/TalkPage.h"

#include "client/core/Lang.h"
#include "client/core/Localization.h"
#include "client/core/Utils.h"
#include "client/ui/Utils.h"
#include "engine/audio/Microphone.h"
#include "session/TextField.h"
#include "session/User.h"
#include "session/social/Contacts.h"
#include "session/social/SocialPanel.h"
#include "session/social/Talks.h"
#include "session/social/Wording.h"
#include "session/talk/Calls.h"

namespace Hotfix {

using namespace Telvo::Zuzi::QEL;
using MetaCore::Lang;
using MetaCore::Localization;

void TalkPage::OnCreated() {
    m_recorder = Owner().AddComponent<VoiceRecorder>();
    m_player = Owner().AddComponent<VoicePlayer>();
    m_player->onEnded += {this, [this] { column->SetHeard(nullptr); }};
    column->onTapped += {this, &TalkPage::Tap};
    Model<Contacts>().onChanged += {this, &TalkPage::ShowTitle};
    if (const auto line = field->GetComponent<engine::ui::InputField>())
        line->onSubmit += {this, [this](const std::string&) { Send(); }};
    const auto press = microphone->Owner().GetOrAddComponent<engine::ui::PressTrigger>();
    press->onDown += {this, [this](engine::ui::PointerData&) { Speak(true); }};
    press->onUp += {this, [this](engine::ui::PointerData&) { Speak(false); }};
}

void TalkPage::Show(const Partner& partner, const std::string& called) {
    if (m_talk && m_talk->partner == partner) return column->ShowEnd();
    KeepDraft();
    // What was begun in the talk before isn't for this one.
    m_recorder->End();
    m_player->Stop();
    m_question.Close();
    m_called = called;
    m_talk = Model<Talks>().Open(partner);
    Model<Talks>().SetSeen(partner);
    m_changes = m_talk->onChanged.Subscribe({this, [this] { m_talk->MarkRead(); }});
    m_talk->MarkRead();
    m_hasMicrophone = !engine::Microphone::Devices().empty();
    SetTextIn(*field, m_talk->draft);
    leave->Owner().SetActive(partner.IsChannel());
    // Channels have texts only.
    microphone->Owner().SetActive(!partner.IsChannel());
    ShowTitle();
    ShowInput();
    column->Show(m_talk);
}

void TalkPage::OnDisabled() {
    KeepDraft();
    m_question.Close();
    m_changes.End();
    column->Show(nullptr);
    m_talk = nullptr;
    // At the end of everything it may be gone.
    if (const auto talks = engine::Scenes::Get().FindFirst<Talks>()) talks->SetSeen({});
}

void TalkPage::ShowTitle() {
    if (!m_talk) return;
    const Partner& partner = m_talk->partner;
    const Contacts& contacts = Model<Contacts>();
    const auto known = contacts.FindFriend(partner.role);
    if (const std::string called = Model<Talks>().NameOf(partner.role); !called.empty()) m_called = called;
    SetLine(*name, m_called);
    if (partner.IsChannel())
        face->ShowChannel();
    else
        face->Show(partner.role, m_called, known && known->IsOnline);
    const bool asks = !partner.IsChannel() && contacts.RelationTo(partner.role) == Contacts::Relation::Asks;
    accept->Owner().SetActive(asks);
    call->Owner().SetActive(!partner.IsChannel() && !asks && (!known || known->IsOnline));
    state->SetText(Localization::Get(Model<Talks>().IsWorlds(partner) ? "talk_world"
                                     : partner.IsChannel()            ? "talk_channel"
                                     : asks                           ? "friend_asks"
                                     : !known                         ? "talk_stranger"
                                     : known->IsOnline                ? "friend_online"
                                                                      : "friend_offline"));
}

void TalkPage::OnFrame() {
    if (!m_talk) return;
    HoldLength(*field, Conversation::Longest);
    m_talk->draft = TextIn(*field);
    // Whoever takes a call meanwhile speaks to somebody else, who would hear what plays here.
    const bool isInCall = VoiceRecorder::IsInCall();
    if (m_recorder->IsRecording() && isInCall) {
        m_recorder->End();
        UI::Utils::ShowTips("talk_in_call");
    }
    if (!std::exchange(m_isInCall, isInCall) && isInCall) m_player->Stop();
    ShowInput();
    constexpr float Longest = 60;
    if (m_recorder->Seconds() >= Longest) Speak(false);
}

// ---- Writing

void TalkPage::ShowInput() {
    const int64_t ban = m_talk->partner.IsChannel() ? Model<Talks>().BannedFor() : 0;
    const bool speaks = m_recorder->IsRecording();
    std::string instead;
    if (speaks)
        instead = Localization::Get("talk_recording", static_cast<int>(m_recorder->Seconds()));
    else if (ban > 0)
        instead = Lang::Instance().FormatString("voice_forbid", MetaCore::Utils::FormatTime(ban));
    // Letters that wait for a word would go with the field.
    if (!instead.empty() && field->Active()) FinishWord(*field);
    field->SetActive(instead.empty());
    closed->Owner().Parent()->SetActive(!instead.empty());
    closed->SetText(instead);
    lit->SetActive(speaks);
    send->SetInteractable(instead.empty());
    microphone->SetInteractable(m_hasMicrophone && !VoiceRecorder::IsInCall() && ban <= 0);
    call->SetInteractable(Model<Calls>().CurrentState() <= Calls::State::Person);
}

void TalkPage::KeepDraft() {
    if (!m_talk) return;
    FinishWord(*field);
    HoldLength(*field, Conversation::Longest);
    m_talk->draft = TextIn(*field);
}

void TalkPage::Send() {
    if (!m_talk) return;
    KeepDraft();
    const std::string text(engine::Trim(m_talk->draft));
    if (text.empty()) return;
    SetTextIn(*field, "");
    m_talk->draft.clear();
    m_talk->Send(text);
    column->ShowEnd();
}

void TalkPage::AskToLeave() {
    m_question.Ask(Localization::Get("talk_leave"), Localization::Get("talk_leave_text"),
                   Localization::Get("friend_keep"), Localization::Get("talk_leave_yes"),
                   [this](bool confirmed) {
                       if (confirmed) LeaveChannel();
                   });
}

void TalkPage::LeaveChannel() {
    if (!m_talk) return;
    Model<Talks>().Leave(m_talk->partner);
    Owner().GetComponentAbove<SocialPanel>()->Back();
}

void TalkPage::Call() {
    if (m_talk) Model<Calls>().Reach(m_talk->partner.role, m_called);
}

void TalkPage::Accept() {
    if (m_talk) Model<Contacts>().Answer(m_talk->partner.role, true);
}

// ---- Voice messages

void TalkPage::Speak(bool begins) {
    if (begins) {
        const char* obstacle = VoiceRecorder::Obstacle();
        m_hasMicrophone = !engine::Microphone::Devices().empty();
        if (obstacle) return UI::Utils::ShowTips(obstacle);
        if (!microphone->Interactable()) return;
        m_player->Stop();
        return m_recorder->Begin();
    }
    if (!m_recorder->IsRecording()) return;
    constexpr float Shortest = 0.5f;
    const bool isShort = m_recorder->Seconds() < Shortest;
    const std::vector<int16_t> samples = m_recorder->End();
    if (isShort) return UI::Utils::ShowTips("talk_hold_to_speak");
    m_talk->SendVoice(samples);
    column->ShowEnd();
}

void TalkPage::Tap(const std::shared_ptr<Line>& line) {
    if (line->state == Line::State::Failed) return m_talk->SendAgain(line);
    if (line->voice.empty() || line->state != Line::State::Said) return;
    if (column->Heard() == line) return m_player->Stop();
    m_player->Play(line->voice);
    column->SetHeard(line);
}

}  // namespace Hotfix
