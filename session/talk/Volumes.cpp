#include "session/talk/Volumes.h"

#include "client/entrance/loading/SceneLoadingManager.h"
#include "client/facade/sound/AudioManager.h"
#include "client/framework/ServiceManager.h"
#include "client/voice/rooms/IBgRoomRtcService.h"
#include "client/voice/rooms/ILiveRoomRtcService.h"
#include "engine/device/Preferences.h"
#include "engine/scene/Application.h"

namespace Hotfix {

using engine::Preferences;
using Telvo::APPFramework::ServiceManager;
using Telvo::VR::Vask::Global::AudioManager;
using Telvo::Zuzi::QEL::Loading::LoadingMessages;
using Telvo::Zuzi::QEL::Rtc::Protocol::IBgRoomRtcService;
using Telvo::Zuzi::QEL::Rtc::Protocol::ILiveRoomRtcService;

namespace {

constexpr const char *MusicKey = "MUSICVOLUME", *EffectsKey = "EFFECTVOLUME";

float SavedVolume(const char* key) { return engine::Clamp01(Preferences::Get().GetFloat(key, 1)); }

}  // namespace

float Volumes::Music() { return SavedVolume(MusicKey); }
float Volumes::Effects() { return SavedVolume(EffectsKey); }

void Volumes::OnCreated() {
    // By default, AudioManager sets the volumes of music and effects to 1 when the last pieces of a space
    // have loaded, which is after the user has entered. Prevent that, to keep the user's volumes.
    AudioManager::Instance()->IgnoreLoadEnd = true;

    const auto onLoadingScreenClosed = [this](bool hasEntered) {
        if (hasEntered) EndSilence();
    };
    engine::MessageBus::Get().Subscribe(LoadingMessages::OnLoadingPanelEnd, {this, onLoadingScreenClosed},
                                        engine::Immediately);
}

void Volumes::SetMusic(float volume) {
    m_music = volume;
    Apply();
}

void Volumes::SetEffects(float volume) {
    m_effects = volume;
    Apply();
}

/// Saves the volumes that have changed since the last call.
void Volumes::Save() {
    if (m_music) Preferences::Get().SetFloat(MusicKey, *m_music);
    if (m_effects) Preferences::Get().SetFloat(EffectsKey, *m_effects);
    m_music = m_effects = std::nullopt;
}

void Volumes::Silence() {
    m_silent = true;
    Apply();
}

/// Lets the user hear the space again, with the volumes that they have chosen.
void Volumes::EndSilence() {
    m_silent = false;
    // SetVolumeBack() sets the volumes of music and effects to 1, so apply the user's volumes afterwards.
    AudioManager::Instance()->SetVolumeBack();
    Apply();
}

/// Applies the current volumes, or silence, to everything that the space plays except voices.
void Volumes::Apply() const {
    const bool isSilent = m_silent || engine::Application::Get().Paused();
    // Use the volumes that the user is choosing now, else the saved ones.
    const float music = m_music.value_or(Music()), effects = m_effects.value_or(Effects());
    const auto sounds = AudioManager::Instance();
    sounds->UpdateVolumeBG(isSilent ? 0 : music);
    sounds->UpdateVolumeEffect(isSilent ? 0 : effects);

    // The space's background sounds and the live show come from voice rooms, which can only be muted here,
    // not made quieter. ShowScreen applies the music volume to the show.
    ServiceManager::Get<IBgRoomRtcService>()->MuteSpeaker(isSilent || effects == 0);
    ServiceManager::Get<ILiveRoomRtcService>()->MuteSpeaker(isSilent);
}

}  // namespace Hotfix
