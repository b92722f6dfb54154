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
/// Returns whether the microphone is switched on and available. Doesn't check whether the user is banned.
bool IsMicrophoneOpen(bool isPhone) {
    return RtcClient::Instance()->GetMicrophoneEnable(isPhone) &&
           !Rtc::AudioRecordManager::Instance()->IsMissing();
}

}  // namespace

void VoiceBar::OnCreated() {
    m_bar.Init(*this, "UI/VoiceBar.prefab", [this](SceneObject& bar) { OnBarLoaded(bar); });

    const auto onRoomJoined = [this] {
        m_banned = false;
        // Start the space's background sounds, such as wind, as soon as its voice room has been joined.
        RtcClient::Instance()->LoginBgRoom();
    };
    ServiceManager::Get<Rtc::Protocol::INearRoomRtcService>()->OnNearRoomLoginSuccess() +=
        {this, onRoomJoined};

    const auto onBanned = [this] {
        m_banned = true;
        m_mustReportBan = true;
    };
    Bus().Subscribe(Topics::VoiceUserBan, {this, onBanned}, /*immediate=*/true);

    // Let the user hear up to 32 players at once. The town's residents, whom the server controls, never
    // speak, but each one within range counts as a player who is heard.
    RtcManager::Instance()->channelcount = 32;

    // Apply the volume of voices that the user chose in an earlier run. Without a choice, the default volume
    // stays.
    const auto client = RtcClient::Instance();
    if (engine::Preferences::Get().Has(RtcClient::VOICEVOLUME))
        client->SetVoiceVolume(client->GetVoiceVolume());

    // If the user was muted in the call, mute them in the space, too: they may not notice that the call has
    // ended. Then switch the call's microphone and speaker on for the next call.
    const auto onCallEnded = [] {
        const auto voice = RtcClient::Instance();
        const bool wasMuted = !voice->GetMicrophoneEnable(/*isPhone=*/true);
        if (wasMuted) voice->SetMicrophoneEnable(false, /*isPhone=*/false);
        voice->SetMicrophoneEnable(true, /*isPhone=*/true);
        voice->SetSpeakerEnable(true, /*isPhone=*/true);
    };
    client->OnCallEnded += {this, onCallEnded};
}

void VoiceBar::JoinVoiceRoom() {
    Bus().Post(Topics::StartVoice, std::make_shared<MetaCore::Message::StartVoice>());
}

void VoiceBar::LeaveVoiceRoom() {
    Bus().Post(Topics::EndVoice);
    m_banned = m_mustReportBan = false;
    m_bar.Hide();
}

void VoiceBar::OnBarLoaded(SceneObject& bar) {
    CentreInHeadset(*bar.Find("Corner"));
    bar.Find("Corner/Microphone")->GetComponent<engine::ui::Button>()->onClick +=
        {this, &VoiceBar::ToggleMicrophone};
    bar.Find("Corner/Speaker")->GetComponent<engine::ui::Button>()->onClick +=
        {this, &VoiceBar::ToggleSpeaker};
    StartTask(HideBehindWindows(bar.Find("Corner/Social").Get()));
    StartTask(KeepButtonsUpdated());
}

engine::Task<> VoiceBar::KeepButtonsUpdated() {
    bool wasSilenced = false;
    while (m_bar.Object()) {
        const bool isSilenced = RtcManager::Instance()->ChatForbid();
        // The server reports a ban while the loading screen is still open. So wait until the bar is visible
        // before telling the user.
        if (m_bar.Object()->Active()) {
            // Show a toast about the ban. The microphone button shows it, too, but users don't look there
            // while they speak.
            const bool hasJustBeenSilenced = isSilenced && !wasSilenced;
            if (m_mustReportBan || hasJustBeenSilenced) UI::Utils::ShowTips("voice_banned");
            m_mustReportBan = false;
            wasSilenced = isSilenced;
        }

        // Update the buttons in each frame: if the user still saw the old state, they would press the button
        // again.
        UpdateButtons(isSilenced);
        co_await engine::NextFrame();
    }
}

void VoiceBar::UpdateButtons(bool isSilenced) {
    const auto client = RtcClient::Instance();
    const bool isPhone = client->IsInCall();
    // There are two kinds of bans: from the voice rooms of spaces (`m_banned`), and on speaking in the
    // current space (`isSilenced`). Neither applies to calls.
    const bool isForbidden = !isPhone && (m_banned || isSilenced);
    SetButtonState("Corner/Microphone", IsMicrophoneOpen(isPhone) && !isForbidden, isForbidden);
    SetButtonState("Corner/Speaker", client->GetSpeakerEnable(isPhone), /*forbidden=*/false);
}

void VoiceBar::SetButtonState(const char* button, bool on, bool forbidden) {
    SceneObject& object = *m_bar.Object()->Find(button);
    object.Find("On")->SetActive(on);
    object.Find("Off")->SetActive(!on);
    if (const auto mark = object.Find("Forbidden")) mark->SetActive(forbidden);
}

void VoiceBar::ToggleMicrophone() {
    const auto client = RtcClient::Instance();
    const bool isPhone = client->IsInCall();
    if (!isPhone && RtcManager::Instance()->ChatForbid()) {
        UI::Utils::ShowTips("voice_banned");
        return;
    }
    // The ban from the voice room may be over, which only another attempt to join tells.
    if (!isPhone && m_banned) {
        JoinVoiceRoom();
        return;
    }

    const bool isMissing = !Rtc::AudioRecordManager::HasMicrophone();
    const bool on = !IsMicrophoneOpen(isPhone) && !isMissing;
    // Make this call even if there's no microphone. `on` is then false, so that a microphone that is
    // connected later doesn't start to record by itself.
    client->SetMicrophoneEnable(on, isPhone);
    if (isMissing) {
        UI::Utils::ShowTips("voice_no_microphone");
        return;
    }
    AudioEffectPlayer::Instance()->PlayEffect(on ? "Sounds/Voice/MicrophoneOn.wav"
                                                 : "Sounds/Voice/MicrophoneOff.wav");
}

void VoiceBar::ToggleSpeaker() {
    const auto client = RtcClient::Instance();
    const bool isPhone = client->IsInCall();
    client->SetSpeakerEnable(!client->GetSpeakerEnable(isPhone), isPhone);
}

}  // namespace Hotfix
