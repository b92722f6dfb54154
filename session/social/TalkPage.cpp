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
    // Headsets have a VrInputField instead.
    if (const auto input = field->GetComponent<engine::ui::InputField>())
        input->onSubmit += {this, [this](const std::string&) { Send(); }};

    const auto press = microphone->Owner().GetOrAddComponent<engine::ui::PressTrigger>();
    press->onDown += {this, [this](engine::ui::PointerData&) { BeginRecording(); }};
    press->onUp += {this, [this](engine::ui::PointerData&) { SendRecording(); }};
}

void TalkPage::Show(const Partner& partner, const std::string& called) {
    const bool isOpen = m_talk && m_talk->partner == partner;
    if (isOpen) {
        column->ScrollToEnd();
        return;
    }

    // End what was begun in the previous chat: a message, recording, playback or question.
    SaveDraft();
    m_recorder->End();
    m_player->Stop();
    m_question.Close();

    m_partnerName = called;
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
    if (const auto talks = engine::Scenes::Get().FindFirst<Talks>()) talks->SetVisibleTalk(std::nullopt);
}

void TalkPage::ShowTitle() {
    if (!m_talk) return;
    const Partner& partner = m_talk->partner;
    const Contacts& contacts = UserPart<Contacts>();
    const auto known = contacts.FindFriend(partner.role);

    const std::string latestName = UserPart<Talks>().DisplayName(partner.role);
    if (!latestName.empty()) m_partnerName = latestName;
    SetTruncatedText(*name, m_partnerName);
    if (partner.IsChannel())
        face->ShowChannel();
    else
        face->Show(partner.role, m_partnerName, known && known->IsOnline);

    const bool wantsToBeFriend =
        !partner.IsChannel() && contacts.RelationTo(partner.role) == Contacts::Relation::RequestReceived;
    accept->Owner().SetActive(wantsToBeFriend);
    // It's only known of friends whether they are online, so strangers can always be called.
    const bool mayBeOnline = !known || known->IsOnline;
    call->Owner().SetActive(!partner.IsChannel() && !wantsToBeFriend && mayBeOnline);

    const char* stateKey = "friend_offline";
    if (UserPart<Talks>().IsWorldChannel(partner))
        stateKey = "talk_world";
    else if (partner.IsChannel())
        stateKey = "talk_channel";
    else if (wantsToBeFriend)
        stateKey = "friend_asks";
    else if (!known)
        stateKey = "talk_stranger";
    else if (known->IsOnline)
        stateKey = "friend_online";
    state->SetText(Localization::Get(stateKey));
}

void TalkPage::OnFrame() {
    if (!m_talk) return;
    LimitLength(*field, Conversation::LongestMessage);
    m_talk->draft = TextIn(*field);
    StopAudioWhenCallBegins();
    ShowInput();

    constexpr float MaxSeconds = 60;
    if (m_recorder->Seconds() >= MaxSeconds) SendRecording();
}

/// Stops recording and playback when a call begins: the user now speaks to another player, who would also
/// hear the playback.
void TalkPage::StopAudioWhenCallBegins() {
    const bool isInCall = VoiceRecorder::IsInCall();
    if (m_recorder->IsRecording() && isInCall) {
        m_recorder->End();
        UI::Utils::ShowTips("talk_in_call");
    }

    // Stop the playback only once: later in the call, the user may start it again.
    const bool hasCallBegun = isInCall && !m_wasInCall;
    m_wasInCall = isInCall;
    if (hasCallBegun) m_player->Stop();
}

// ---- Writing

/// Shows the text field, or in its place why the user can't type now.
void TalkPage::ShowInput() {
    const int64_t banSeconds = m_talk->partner.IsChannel() ? UserPart<Talks>().BanSecondsLeft() : 0;
    const bool isRecording = m_recorder->IsRecording();
    std::string obstacle;
    if (isRecording)
        obstacle = Localization::Get("talk_recording", static_cast<int>(m_recorder->Seconds()));
    else if (banSeconds > 0)
        obstacle = Lang::Instance().FormatString("voice_forbid", MetaCore::Utils::FormatTime(banSeconds));
    const bool canType = obstacle.empty();

    // Finish the word that is being composed. Otherwise, its letters would be lost when the field is hidden.
    if (!canType && field->Active()) CommitComposition(*field);
    field->SetActive(canType);
    closed->Owner().Parent()->SetActive(!canType);
    closed->SetText(obstacle);
    lit->SetActive(isRecording);

    send->SetInteractable(canType);
    microphone->SetInteractable(m_hasMicrophone && !VoiceRecorder::IsInCall() && banSeconds <= 0);
    call->SetInteractable(!UserPart<Calls>().HasCall());
}

void TalkPage::SaveDraft() {
    if (!m_talk) return;
    CommitComposition(*field);
    LimitLength(*field, Conversation::LongestMessage);
    m_talk->draft = TextIn(*field);
}

void TalkPage::Send() {
    if (!m_talk) return;
    // Copy the text to `draft`, including a word that the user is still composing.
    SaveDraft();
    const std::string text(engine::Trim(m_talk->draft));
    if (text.empty()) return;
    SetTextIn(*field, "");
    m_talk->draft.clear();
    m_talk->Send(text);
    column->ScrollToEnd();
}

void TalkPage::AskToLeave() {
    const auto onAnswer = [this](bool confirmed) {
        if (confirmed) LeaveChannel();
    };
    m_question.Ask(Localization::Get("talk_leave"), Localization::Get("talk_leave_text"),
                   Localization::Get("friend_keep"), Localization::Get("talk_leave_yes"), onAnswer);
}

void TalkPage::LeaveChannel() {
    if (!m_talk) return;
    UserPart<Talks>().LeaveChannel(m_talk->partner);
    Owner().GetComponentAbove<SocialPanel>()->Back();
}

void TalkPage::Call() {
    if (m_talk) UserPart<Calls>().CallPlayer(m_talk->partner.role, m_partnerName);
}

void TalkPage::Accept() {
    if (m_talk) UserPart<Contacts>().AnswerRequest(m_talk->partner.role, /*accepts=*/true);
}

// ---- Voice messages

void TalkPage::BeginRecording() {
    const char* obstacle = VoiceRecorder::UnavailableReason();
    m_hasMicrophone = !engine::Microphone::Devices().empty();
    if (obstacle) {
        UI::Utils::ShowTips(obstacle);
        return;
    }
    // The button's PressTrigger also reports presses while the button is disabled.
    if (!microphone->Interactable()) return;

    m_player->Stop();
    m_recorder->Begin();
}

void TalkPage::SendRecording() {
    if (!m_recorder->IsRecording()) return;
    constexpr float MinSeconds = 0.5f;
    const bool isTooShort = m_recorder->Seconds() < MinSeconds;
    const std::vector<int16_t> samples = m_recorder->End();
    // The user has only tapped the button.
    if (isTooShort) {
        UI::Utils::ShowTips("talk_hold_to_speak");
        return;
    }

    m_talk->SendVoice(samples);
    column->ScrollToEnd();
}

/// Sends a failed line again, or plays or stops a voice message.
void TalkPage::OnLineTapped(const std::shared_ptr<ChatLine>& line) {
    if (line->state == ChatLine::State::Failed) {
        m_talk->SendAgain(line);
        return;
    }

    const bool isPlayable = !line->voice.empty() && line->state == ChatLine::State::Sent;
    if (!isPlayable) return;
    if (column->PlayingLine() == line) {
        m_player->Stop();
    } else {
        m_player->Play(line->voice);
        column->SetPlayingLine(line);
    }
}

}  // namespace Hotfix
