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
/// What others hear, as far as no ban is in the way.
bool IsOpen(bool isPhone) {
    return RtcClient::Instance()->GetMicrophoneEnable(isPhone) &&
           !Rtc::AudioRecordManager::Instance()->IsMissing();
}

}  // namespace

void VoiceBar::OnCreated() {
    m_bar.Begin(*this, "UI/VoiceBar.prefab", [this](SceneObject& bar) { Wire(bar); });
    // The wind over the square is heard once the voices are there.
    ServiceManager::Get<Rtc::Protocol::INearRoomRtcService>()->OnNearRoomLoginSuccess() +=
        {this, [this] {
             m_banned = false;
             RtcClient::Instance()->LoginBgRoom();
         }};
    Bus().Subscribe(Topics::VoiceUserBan, {this, [this] { m_banned = m_hasNews = true; }}, true);
    // The town's people never speak, but each who is in range takes a place: all of them leave some free.
    RtcManager::Instance()->channelcount = 32;
    // What the user chose in an earlier run; without a choice the usual volume stays.
    const auto client = RtcClient::Instance();
    if (engine::Preferences::Get().Has(RtcClient::VOICEVOLUME))
        client->SetVoiceVolume(client->GetVoiceVolume());
    // Who was muted when a call ended may not have noticed: those around don't hear it go on. The next call
    // begins anew.
    client->OnCallEnded += {this, [] {
                                const auto voice = RtcClient::Instance();
                                if (!voice->GetMicrophoneEnable(true)) voice->SetMicrophoneEnable(false);
                                voice->SetMicrophoneEnable(true, true);
                                voice->SetSpeakerEnable(true, true);
                            }};
}

void VoiceBar::Join() { Bus().Post(Topics::StartVoice, std::make_shared<MetaCore::Message::StartVoice>()); }

void VoiceBar::Leave() {
    Bus().Post(Topics::EndVoice);
    m_banned = m_hasNews = false;
    m_bar.Leave();
}

void VoiceBar::Wire(SceneObject& bar) {
    PlaceCorner(*bar.Find("Corner"));
    bar.Find("Corner/Microphone")->GetComponent<engine::ui::Button>()->onClick +=
        {this, &VoiceBar::SwitchMicrophone};
    bar.Find("Corner/Speaker")->GetComponent<engine::ui::Button>()->onClick +=
        {this, &VoiceBar::SwitchSpeaker};
    StartTask(GiveWayToWindows(bar.Find("Corner/Social").Get()));
    StartTask(Follow());
}

engine::Task<> VoiceBar::Follow() {
    bool wasSilenced = false;
    while (m_bar.Object()) {
        const bool isSilenced = RtcManager::Instance()->ChatForbid();
        // The answer comes while the loading screen still stands.
        if (m_bar.Object()->Active()) {
            // Whoever is speaking doesn't look at the button.
            if (m_hasNews || (isSilenced && !wasSilenced)) UI::Utils::ShowTips("voice_banned");
            m_hasNews = false;
            wasSilenced = isSilenced;
        }
        const auto client = RtcClient::Instance();
        const bool isPhone = client->IsInCall();
        const bool forbidden = !isPhone && (m_banned || isSilenced);
        Show("Corner/Microphone", IsOpen(isPhone) && !forbidden, forbidden);
        Show("Corner/Speaker", client->GetSpeakerEnable(isPhone), false);
        // At once: who sees the old state presses again.
        co_await engine::NextFrame();
    }
}

void VoiceBar::Show(const char* button, bool on, bool forbidden) {
    SceneObject& object = *m_bar.Object()->Find(button);
    object.Find("On")->SetActive(on);
    object.Find("Off")->SetActive(!on);
    if (const auto mark = object.Find("Forbidden")) mark->SetActive(forbidden);
}

void VoiceBar::SwitchMicrophone() {
    const auto client = RtcClient::Instance();
    const bool isPhone = client->IsInCall();
    if (!isPhone && RtcManager::Instance()->ChatForbid()) return UI::Utils::ShowTips("voice_banned");
    if (!isPhone && m_banned) return Join();
    const bool isMissing = !Rtc::AudioRecordManager::HasMicrophone();
    const bool on = !IsOpen(isPhone) && !isMissing;
    // One that comes later doesn't open by itself after this.
    client->SetMicrophoneEnable(on, isPhone);
    if (isMissing) return UI::Utils::ShowTips("voice_no_microphone");
    AudioEffectPlayer::Instance()->PlayEffect(on ? "Sounds/Voice/MicrophoneOn.wav"
                                                 : "Sounds/Voice/MicrophoneOff.wav");
}

void VoiceBar::SwitchSpeaker() {
    const auto client = RtcClient::Instance();
    const bool isPhone = client->IsInCall();
    client->SetSpeakerEnable(!client->GetSpeakerEnable(isPhone), isPhone);
}

}  // namespace Hotfix
