#include "session/talk/VoiceBar.h"

#include "client/core/Message.h"
#include "client/framework/ServiceManager.h"
#include "client/ui/Utils.h"
#include "client/voice/AudioEffectPlayer.h"
#include "client/voice/RtcClient.h"
#include "client/voice/RtcManager.h"
#include "client/voice/record/AudioRecordManager.h"
#include "client/voice/rooms/INearRoomRtcService.h"
#include "engine/device/Preferences.h"
#include "engine/ui/widgets/Selectable.h"

namespace Hotfix {

using namespace Telvo::Zuzi::QEL;
using engine::SceneObject;
using MetaCore::AudioEffectPlayer;
using Rtc::RtcClient;
using Rtc::RtcManager;
using Telvo::APPFramework::ServiceManager;
using Topics = MetaCore::Message::Type;

namespace {

engine::MessageBus& Bus() { return engine::MessageBus::Get(); }

/// Returns whether the microphone is switched on and available: the call's if `isInCall`, else the one for
/// players nearby. Doesn't check whether the user is banned.
bool IsMicrophoneOpen(bool isInCall) {
    return RtcClient::Instance()->GetMicrophoneEnable(isInCall) &&
           !Rtc::AudioRecordManager::Instance()->IsMissing();
}

/// Called when a call has ended. If the user was muted in the call, mutes them in the space, too: they may
/// not notice that the call has ended. Then switches the call's microphone and speaker on for the next call.
void ResetCallSettings() {
    const auto client = RtcClient::Instance();
    const bool wasMuted = !client->GetMicrophoneEnable(/*isPhone=*/true);
    if (wasMuted) client->SetMicrophoneEnable(false, /*isPhone=*/false);
    client->SetMicrophoneEnable(true, /*isPhone=*/true);
    client->SetSpeakerEnable(true, /*isPhone=*/true);
}

}  // namespace

void VoiceBar::OnCreated() {
    m_bar.Init(*this, "UI/VoiceBar.prefab", [this](SceneObject& bar) { OnBarLoaded(bar); });

    const auto onRoomJoined = [this] {
        m_isBannedFromRoom = false;
        // Start the space's background sounds, such as wind, as soon as its voice room has been joined.
        RtcClient::Instance()->LoginBgRoom();
    };
    ServiceManager::Get<Rtc::Protocol::INearRoomRtcService>()->OnNearRoomLoginSuccess() +=
        {this, onRoomJoined};

    const auto onBanned = [this] {
        m_isBannedFromRoom = true;
        m_mustReportRoomBan = true;
    };
    Bus().Subscribe(Topics::VoiceUserBan, {this, onBanned}, engine::Immediately);

    // Let the user hear up to 32 players at once. The town's residents, whom the server controls, never
    // speak, but each one within range counts as a player who is heard.
    RtcManager::Instance()->channelcount = 32;

    // Pass on to RtcManager the volume of voices that the user chose in an earlier run. Without a choice, the
    // default volume stays.
    const auto client = RtcClient::Instance();
    if (engine::Preferences::Get().Has(RtcClient::VOICEVOLUME))
        client->SetVoiceVolume(client->GetVoiceVolume());
    client->OnCallEnded += {this, &ResetCallSettings};
}

void VoiceBar::JoinVoiceRoom() {
    Bus().Post(Topics::StartVoice, std::make_shared<MetaCore::Message::StartVoice>());
}

void VoiceBar::LeaveVoiceRoom() {
    Bus().Post(Topics::EndVoice);
    // Forget the ban: the next attempt to join a room tells whether it's still valid.
    m_isBannedFromRoom = m_mustReportRoomBan = false;
    m_bar.Hide();
}

void VoiceBar::OnBarLoaded(SceneObject& bar) {
    CentreInHeadset(*bar.Find("Corner"));
    bar.Find("Corner/Microphone")->GetComponent<engine::ui::Button>()->onClick +=
        {this, &VoiceBar::ToggleMicrophone};
    bar.Find("Corner/Speaker")->GetComponent<engine::ui::Button>()->onClick +=
        {this, &VoiceBar::ToggleSpeaker};
    // The button for chats and friends handles its clicks itself. See SocialButton.
    StartTask(HideBehindWindows(bar.Find("Corner/Social").Get()));
    StartTask(KeepButtonsUpdated());
}

/// Keeps the buttons up to date, and tells the user about bans. Other code can also switch the microphone or
/// the speaker, and a ban on speaking can run out.
engine::Task<> VoiceBar::KeepButtonsUpdated() {
    bool wasSilenced = false;
    while (m_bar.Object()) {
        const bool isSilenced = RtcManager::Instance()->ChatForbid();
        // The server reports a ban while the loading screen is still open. So wait until the bar is visible
        // before telling the user.
        if (m_bar.Object()->Active()) {
            // Show a toast about a new ban, from the voice room or on speaking in this space. The microphone
            // button shows it, too, but users don't look there while they speak.
            const bool hasJustBeenSilenced = isSilenced && !wasSilenced;
            if (m_mustReportRoomBan || hasJustBeenSilenced) UI::Utils::ShowTips("voice_banned");
            m_mustReportRoomBan = false;
            wasSilenced = isSilenced;
        }

        // Update the buttons in each frame: if the user still saw the old state, they would press the button
        // again.
        UpdateButtons(isSilenced);
        co_await engine::NextFrame();
    }
}

/// Shows whether microphone and speaker are on. `isSilenced`: whether the user may not speak in the space
/// now.
void VoiceBar::UpdateButtons(bool isSilenced) {
    const auto client = RtcClient::Instance();
    const bool isInCall = client->IsInCall();
    // There are two kinds of bans: from the voice rooms of spaces (`m_isBannedFromRoom`), and on speaking in
    // the current space (`isSilenced`). Neither applies to calls.
    const bool isForbidden = !isInCall && (m_isBannedFromRoom || isSilenced);
    SetButtonState("Corner/Microphone", IsMicrophoneOpen(isInCall) && !isForbidden, isForbidden);
    SetButtonState("Corner/Speaker", client->GetSpeakerEnable(isInCall), /*forbidden=*/false);
}

/// Shows the state of a button. `forbidden`: whether to add the mark for a ban, if the button has one.
void VoiceBar::SetButtonState(const char* button, bool on, bool forbidden) {
    SceneObject& object = *m_bar.Object()->Find(button);
    object.Find("On")->SetActive(on);
    object.Find("Off")->SetActive(!on);
    if (const auto mark = object.Find("Forbidden")) mark->SetActive(forbidden);
}

/// Switches the microphone on or off: the call's during a call, otherwise the one for players nearby.
void VoiceBar::ToggleMicrophone() {
    const auto client = RtcClient::Instance();
    const bool isInCall = client->IsInCall();
    if (!isInCall && RtcManager::Instance()->ChatForbid()) {
        UI::Utils::ShowTips("voice_banned");
        return;
    }
    // The ban from the voice room may be over, which only another attempt to join tells.
    if (!isInCall && m_isBannedFromRoom) {
        JoinVoiceRoom();
        return;
    }

    const bool hasMicrophone = Rtc::AudioRecordManager::HasMicrophone();
    const bool on = !IsMicrophoneOpen(isInCall) && hasMicrophone;
    // Make this call even if there's no microphone. `on` is then false, so that a microphone that is
    // connected later doesn't start to record by itself.
    client->SetMicrophoneEnable(on, isInCall);
    if (!hasMicrophone) {
        UI::Utils::ShowTips("voice_no_microphone");
        return;
    }
    AudioEffectPlayer::Instance()->PlayEffect(on ? "Sounds/Voice/MicrophoneOn.wav"
                                                 : "Sounds/Voice/MicrophoneOff.wav");
}

/// Switches the sound of the call on or off. Without a call, switches the voices of players nearby.
void VoiceBar::ToggleSpeaker() {
    const auto client = RtcClient::Instance();
    const bool isInCall = client->IsInCall();
    client->SetSpeakerEnable(!client->GetSpeakerEnable(isInCall), isInCall);
}

}  // namespace Hotfix
