#include "outside/logic/hotfix/talk/Volumes.h"

#include "client/entrance/loading/SceneLoadingManager.h"
#include "client/facade/sound/AudioManager.h"
#include "client/framework/ServiceManager.h"
#include "client/voice/rooms/IBgRoomRtcService.h"
#include "engine/audio/AudioSource.h"
#include "engine/device/Preferences.h"

namespace Hotfix {

using engine::Preferences;
using Telvo::APPFramework::ServiceManager;
using Telvo::VR::Vask::Global::AudioManager;
using Telvo::Zuzi::QEL::Loading::LoadingMessages;
using Telvo::Zuzi::QEL::Rtc::Protocol::IBgRoomRtcService;

namespace {

constexpr const char *MusicKey = "MUSICVOLUME", *EffectsKey = "EFFECTVOLUME";

float Kept(const char* key) { return engine::Clamp01(Preferences::Get().GetFloat(key, 1)); }

}  // namespace

float Volumes::Music() { return Kept(MusicKey); }
float Volumes::Effects() { return Kept(EffectsKey); }

void Volumes::OnCreated() {
    // Small things of a space still come when one stands there.
    AudioManager::Instance()->IgnoreLoadEnd = true;
    const auto end = [this](bool stands) {
        if (stands) Restore();
    };
    engine::MessageBus::Get().Subscribe(LoadingMessages::OnLoadingPanelEnd, {this, end}, true);
}

void Volumes::SetMusic(float volume) {
    Preferences::Get().SetFloat(MusicKey, volume);
    Apply();
}

void Volumes::SetEffects(float volume) {
    Preferences::Get().SetFloat(EffectsKey, volume);
    Apply();
}

void Volumes::Silence() {
    // The loading screen fades out what was heard; the next space may come sooner than that.
    engine::AudioListener::SetVolume(0);
    m_silent = true;
    Apply();
}

void Volumes::Restore() {
    m_silent = false;
    // Both are full then.
    AudioManager::Instance()->SetVolumeBack();
    Apply();
}

void Volumes::Apply() const {
    const auto sounds = AudioManager::Instance();
    sounds->UpdateVolumeBG(m_silent ? 0 : Music());
    sounds->UpdateVolumeEffect(m_silent ? 0 : Effects());
    // What the server plays is heard as it is, or not at all.
    ServiceManager::Get<IBgRoomRtcService>()->MuteSpeaker(Effects() == 0);
}

}  // namespace Hotfix
