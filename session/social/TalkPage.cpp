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
    m_player->onEnded += {this, [this] { column->SetPlayingLine(nullptr); }};
    column->onTapped += {this, &TalkPage::OnLineTapped};
    UserPart<Contacts>().onChanged += {this, &TalkPage::ShowTitle};
    if (const auto line = field->GetComponent<engine::ui::InputField>())
        line->onSubmit += {this, [this](const std::string&) { Send(); }};
    const auto press = microphone->Owner().GetOrAddComponent<engine::ui::PressTrigger>();
    press->onDown += {this, [this](engine::ui::PointerData&) { OnMicrophoneButton(true); }};
    press->onUp += {this, [this](engine::ui::PointerData&) { OnMicrophoneButton(false); }};
}

void TalkPage::Show(const Partner& partner, const std::string& called) {
    if (m_talk && m_talk->partner == partner) return column->ScrollToEnd();
    SaveDraft();
    // End what was begun in the previous chat: a recording, playback or question.
    m_recorder->End();
    m_player->Stop();
    m_question.Close();
    m_called = called;
    m_talk = UserPart<Talks>().Open(partner);
    UserPart<Talks>().SetVisibleTalk(partner);
    m_changes = m_talk->onChanged.Subscribe({this, [this] { m_talk->MarkRead(); }});
    m_talk->MarkRead();
    m_hasMicrophone = !engine::Microphone::Devices().empty();
    SetTextIn(*field, m_talk->draft);
    leave->Owner().SetActive(partner.IsChannel());
    // Hide the microphone in channels, which only accept text.
    microphone->Owner().SetActive(!partner.IsChannel());
    ShowTitle();
    ShowInput();
    column->Show(m_talk);
}

void TalkPage::OnDisabled() {
    SaveDraft();
    m_question.Close();
    m_changes.End();
    column->Show(nullptr);
    m_talk = nullptr;
    // When the application ends, Talks may be destroyed before this page.
    if (const auto talks = engine::Scenes::Get().FindFirst<Talks>()) talks->SetVisibleTalk({});
}

void TalkPage::ShowTitle() {
    if (!m_talk) return;
    const Partner& partner = m_talk->partner;
    const Contacts& contacts = UserPart<Contacts>();
    const auto known = contacts.FindFriend(partner.role);
    if (const std::string called = UserPart<Talks>().DisplayName(partner.role); !called.empty())
        m_called = called;
    SetTruncatedText(*name, m_called);
    if (partner.IsChannel())
        face->ShowChannel();
    else
        face->Show(partner.role, m_called, known && known->IsOnline);
    const bool asks =
        !partner.IsChannel() && contacts.RelationTo(partner.role) == Contacts::Relation::RequestReceived;
    accept->Owner().SetActive(asks);
    call->Owner().SetActive(!partner.IsChannel() && !asks && (!known || known->IsOnline));
    state->SetText(Localization::Get(UserPart<Talks>().IsWorldChannel(partner) ? "talk_world"
                                     : partner.IsChannel()                     ? "talk_channel"
                                     : asks                                    ? "friend_asks"
                                     : !known                                  ? "talk_stranger"
                                     : known->IsOnline                         ? "friend_online"
                                                                               : "friend_offline"));
}

void TalkPage::OnFrame() {
    if (!m_talk) return;
    LimitLength(*field, Conversation::LongestMessage);
    m_talk->draft = TextIn(*field);
    // Stop recording and playback when a call begins. The user now speaks to another player, who would also
    // hear the playback.
    const bool isInCall = VoiceRecorder::IsInCall();
    if (m_recorder->IsRecording() && isInCall) {
        m_recorder->End();
        UI::Utils::ShowTips("talk_in_call");
    }
    if (!std::exchange(m_isInCall, isInCall) && isInCall) m_player->Stop();
    ShowInput();
    constexpr float Longest = 60;
    if (m_recorder->Seconds() >= Longest) OnMicrophoneButton(false);
}

// ---- Writing

void TalkPage::ShowInput() {
    const int64_t ban = m_talk->partner.IsChannel() ? UserPart<Talks>().BanSecondsLeft() : 0;
    const bool speaks = m_recorder->IsRecording();
    std::string instead;
    if (speaks)
        instead = Localization::Get("talk_recording", static_cast<int>(m_recorder->Seconds()));
    else if (ban > 0)
        instead = Lang::Instance().FormatString("voice_forbid", MetaCore::Utils::FormatTime(ban));
    // Finish the word that is being composed. Otherwise, its letters would be lost when the field is hidden.
    if (!instead.empty() && field->Active()) CommitComposition(*field);
    field->SetActive(instead.empty());
    closed->Owner().Parent()->SetActive(!instead.empty());
    closed->SetText(instead);
    lit->SetActive(speaks);
    send->SetInteractable(instead.empty());
    microphone->SetInteractable(m_hasMicrophone && !VoiceRecorder::IsInCall() && ban <= 0);
    call->SetInteractable(UserPart<Calls>().CurrentState() <= Calls::State::ShowingPlayer);
}

void TalkPage::SaveDraft() {
    if (!m_talk) return;
    CommitComposition(*field);
    LimitLength(*field, Conversation::LongestMessage);
    m_talk->draft = TextIn(*field);
}

void TalkPage::Send() {
    if (!m_talk) return;
    SaveDraft();
    const std::string text(engine::Trim(m_talk->draft));
    if (text.empty()) return;
    SetTextIn(*field, "");
    m_talk->draft.clear();
    m_talk->Send(text);
    column->ScrollToEnd();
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
    UserPart<Talks>().LeaveChannel(m_talk->partner);
    Owner().GetComponentAbove<SocialPanel>()->Back();
}

void TalkPage::Call() {
    if (m_talk) UserPart<Calls>().CallPlayer(m_talk->partner.role, m_called);
}

void TalkPage::Accept() {
    if (m_talk) UserPart<Contacts>().AnswerRequest(m_talk->partner.role, true);
}

// ---- Voice messages

void TalkPage::OnMicrophoneButton(bool begins) {
    if (begins) {
        const char* obstacle = VoiceRecorder::UnavailableReason();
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
    column->ScrollToEnd();
}

void TalkPage::OnLineTapped(const std::shared_ptr<ChatLine>& line) {
    if (line->state == ChatLine::State::Failed) return m_talk->SendAgain(line);
    if (line->voice.empty() || line->state != ChatLine::State::Sent) return;
    if (column->PlayingLine() == line) return m_player->Stop();
    m_player->Play(line->voice);
    column->SetPlayingLine(line);
}

}  // namespace Hotfix
