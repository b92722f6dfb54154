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

void TalkPage::Show(const Partner& partner, const std::string& partnerName) {
    const bool isOpen = m_conversation && m_conversation->partner == partner;
    if (isOpen) {
        column->ScrollToEnd();
        return;
    }

    // End what was begun in the previous chat: a message, recording, playback or question.
    SaveDraft();
    m_recorder->End();
    m_player->Stop();
    m_question.Close();

    m_partnerName = partnerName;
    m_conversation = UserPart<Talks>().Open(partner);
    UserPart<Talks>().SetShownPartner(partner);
    // While the chat is visible, new messages are read at once.
    m_conversationSubscription =
        m_conversation->onChanged.Subscribe({this, [this] { m_conversation->MarkRead(); }});
    m_conversation->MarkRead();

    m_hasMicrophone = !engine::Microphone::Devices().empty();
    SetTextIn(*field, m_conversation->draft);
    leave->Owner().SetActive(partner.IsChannel());
    // Hide the microphone in channels, which only accept text.
    microphone->Owner().SetActive(!partner.IsChannel());
    ShowTitle();
    ShowInput();
    column->Show(m_conversation);
}

void TalkPage::OnDisabled() {
    // Recording and playback end by themselves, because their components are on the same object.
    SaveDraft();
    m_question.Close();
    m_conversationSubscription.End();
    column->Show(nullptr);
    m_conversation = nullptr;
    // When the application ends, Talks may be destroyed before this page.
    if (const auto talks = engine::Scenes::Get().FindFirst<Talks>()) talks->SetShownPartner(std::nullopt);
}

/// Updates everything above the messages: the partner's name and state, and the buttons beside them.
void TalkPage::ShowTitle() {
    if (!m_conversation) return;
    const Partner& partner = m_conversation->partner;
    const Contacts& contacts = UserPart<Contacts>();
    // A channel has no player id, so there is neither a `friendInfo` nor a `latestName` for it.
    const auto friendInfo = contacts.FindFriend(partner.playerId);

    const std::string latestName = UserPart<Talks>().DisplayName(partner.playerId);
    if (!latestName.empty()) m_partnerName = latestName;
    SetTruncatedText(*name, m_partnerName);
    if (partner.IsChannel())
        face->ShowChannel();
    else
        face->Show(partner.playerId, m_partnerName, friendInfo && friendInfo->IsOnline);

    const bool wantsToBeFriend =
        !partner.IsChannel() && contacts.RelationTo(partner.playerId) == Contacts::Relation::RequestReceived;
    accept->Owner().SetActive(wantsToBeFriend);
    // It's only known of friends whether they are online, so strangers can always be called.
    const bool mayBeOnline = !friendInfo || friendInfo->IsOnline;
    call->Owner().SetActive(!partner.IsChannel() && !wantsToBeFriend && mayBeOnline);

    const char* stateKey = "friend_offline";
    if (UserPart<Talks>().IsWorldChannel(partner))
        stateKey = "talk_world";
    else if (partner.IsChannel())
        stateKey = "talk_channel";
    else if (wantsToBeFriend)
        stateKey = "friend_asks";
    else if (!friendInfo)
        stateKey = "talk_stranger";
    else if (friendInfo->IsOnline)
        stateKey = "friend_online";
    state->SetText(Localization::Get(stateKey));
}

void TalkPage::OnFrame() {
    if (!m_conversation) return;
    LimitLength(*field, Conversation::LongestMessage);
    m_conversation->draft = TextIn(*field);
    StopAudioWhenCallBegins();
    ShowInput();

    // A voice message can't be longer than this, so send it now.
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
    const int64_t banSeconds = m_conversation->partner.IsChannel() ? UserPart<Talks>().BanSecondsLeft() : 0;
    const bool isRecording = m_recorder->IsRecording();
    std::string obstacle;
    if (isRecording)
        obstacle = Localization::Get("talk_recording", static_cast<int>(m_recorder->Seconds()));
    else if (banSeconds > 0)
        obstacle = Lang::Instance().FormatString("voice_forbid", MetaCore::Utils::FormatTime(banSeconds));
    const bool canType = obstacle.empty();

    // Finish the word that is being composed. Otherwise, its letters would be lost when the field is hidden.
    if (!canType && field->Active()) CommitComposition(*field);
    // The label `closed` is in a box that takes the field's place. `lit` highlights the microphone.
    field->SetActive(canType);
    closed->Owner().Parent()->SetActive(!canType);
    closed->SetText(obstacle);
    lit->SetActive(isRecording);

    send->SetInteractable(canType);
    microphone->SetInteractable(m_hasMicrophone && !VoiceRecorder::IsInCall() && banSeconds <= 0);
    call->SetInteractable(!UserPart<Calls>().HasCall());
}

/// Stores the text of the field, with a word that the user is still composing, in the conversation. There,
/// the text stays until the user opens the chat again.
void TalkPage::SaveDraft() {
    if (!m_conversation) return;
    CommitComposition(*field);
    LimitLength(*field, Conversation::LongestMessage);
    m_conversation->draft = TextIn(*field);
}

void TalkPage::Send() {
    if (!m_conversation) return;
    // Copy the text to `draft`, including a word that the user is still composing.
    SaveDraft();
    const std::string text(engine::Trim(m_conversation->draft));
    if (text.empty()) return;
    SetTextIn(*field, "");
    m_conversation->draft.clear();
    m_conversation->Send(text);
    column->ScrollToEnd();
}

void TalkPage::AskToLeave() {
    const auto onAnswer = [this](bool confirmed) {
        if (confirmed) LeaveChannel();
    };
    const std::string title = Localization::Get("talk_leave"), text = Localization::Get("talk_leave_text");
    const std::string cancel = Localization::Get("friend_keep");
    const std::string confirm = Localization::Get("talk_leave_yes");
    m_question.Ask(title, text, cancel, confirm, onAnswer);
}

void TalkPage::LeaveChannel() {
    if (!m_conversation) return;
    UserPart<Talks>().LeaveChannel(m_conversation->partner);
    Owner().GetComponentAbove<SocialPanel>()->Back();
}

void TalkPage::Call() {
    if (m_conversation) UserPart<Calls>().CallPlayer(m_conversation->partner.playerId, m_partnerName);
}

void TalkPage::Accept() {
    if (m_conversation)
        UserPart<Contacts>().AnswerRequest(m_conversation->partner.playerId, /*accepts=*/true);
}

// ---- Voice messages

/// Begins to record a voice message. If that's impossible, shows a toast with the reason.
void TalkPage::BeginRecording() {
    const char* obstacle = VoiceRecorder::UnavailableReason();
    // The user may have connected a microphone since the chat was opened. ShowInput() then enables the button
    // for the next press.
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

/// Ends the recording, if there is one, and sends it.
void TalkPage::SendRecording() {
    if (!m_recorder->IsRecording()) return;
    constexpr float MinSeconds = 0.5f;
    const bool isTooShort = m_recorder->Seconds() < MinSeconds;
    const std::vector<int16_t> samples = m_recorder->End();
    // The user has only tapped the button, and may not know how to record.
    if (isTooShort) {
        UI::Utils::ShowTips("talk_hold_to_speak");
        return;
    }

    m_conversation->SendVoice(samples);
    column->ScrollToEnd();
}

/// Sends a failed line again, or plays or stops a voice message.
void TalkPage::OnLineTapped(const std::shared_ptr<ChatLine>& line) {
    if (line->state == ChatLine::State::Failed) {
        m_conversation->SendAgain(line);
        return;
    }

    const bool isPlayable = !line->voice.empty() && line->state == ChatLine::State::Sent;
    if (!isPlayable) return;
    if (column->PlayingLine() == line) {
        m_player->Stop();
    } else {
        // Play() ends the previous message, which resets the playing line. So set the new one afterwards.
        m_player->Play(line->voice);
        column->SetPlayingLine(line);
    }
}

}  // namespace Hotfix
