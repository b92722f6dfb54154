#include "client/facade/sound/AudioManager.h"

#include <algorithm>

#include "client/facade/Message.h"
#include "client/facade/media/MediaPlayerCtrlX.h"
#include "engine/audio/AudioSource.h"
#include "engine/scene/MessageBus.h"

namespace Telvo::VR::Vask::Global {

namespace {

class AudioSourceProvider : public AudioProvider {
public:
    explicit AudioSourceProvider(engine::SceneObject& object)
        : m_source(object.GetComponent<engine::AudioSource>()),
          m_originVolume(m_source ? m_source->Volume() : 0) {}
    bool IsPlaying() override { return m_source && m_source->IsPlaying(); }
    void SetOriginVolumePercent(float volumePercent) override {
        if (m_source) m_source->SetVolume(m_originVolume * volumePercent);
    }

private:
    const engine::Ref<engine::AudioSource> m_source;
    const float m_originVolume;
};

/// Controls the sound of a video screen. Looks for the screen in each call, because a script may add or
/// replace it later.
class BasePlayerAudioProvider : public AudioProvider {
public:
    explicit BasePlayerAudioProvider(engine::SceneObject& object) : m_object(&object) {}
    bool IsPlaying() override {
        const auto screen = FindMediaPlayer();
        return screen && screen->GetCurrentState() == MediaPlayerCtrlX::MediaState::PLAYING;
    }
    void SetOriginVolumePercent(float volumePercent) override {
        if (const auto screen = FindMediaPlayer()) screen->SetVolume(volumePercent);
    }

private:
    engine::Maybe<MediaPlayerCtrlX> FindMediaPlayer() const {
        return m_object ? m_object->GetComponent<MediaPlayerCtrlX>() : nullptr;
    }

    const engine::Ref<engine::SceneObject> m_object;
};

class PoolsAudioProvider : public AudioProvider {
public:
    explicit PoolsAudioProvider(engine::SceneObject& object) : m_object(&object) {}
    bool IsPlaying() override { return m_object && m_object->Active(); }
    void SetOriginVolumePercent(float volumePercent) override {
        constexpr float Audible = 0.01f;
        if (m_object) m_object->SetActive(volumePercent > Audible);
    }

private:
    const engine::Ref<engine::SceneObject> m_object;
};

std::unique_ptr<AudioProvider> MakeProvider(AudioOrigin origin, engine::SceneObject& object) {
    switch (origin) {
        case AudioOrigin::AudioSource:
            return std::make_unique<AudioSourceProvider>(object);
        case AudioOrigin::BasePlayer:
            return std::make_unique<BasePlayerAudioProvider>(object);
        case AudioOrigin::AudioInObject:
            return std::make_unique<PoolsAudioProvider>(object);
        default:
            return nullptr;
    }
}

}  // namespace

// --- AudioDefinition

void AudioDefinition::OnStarted() {
    if (originGo) m_Provider = MakeProvider(originType, *originGo);
    AudioManager::Instance()->Regist(*this);
}

void AudioDefinition::OnDestroyed() {
    if (AudioManager::IsInstanceValid()) AudioManager::Instance()->UnRegist(*this);
}

void AudioDefinition::SetOriginVolumePercent(float volumePercent) {
    if (m_Provider) m_Provider->SetOriginVolumePercent(volumePercent);
}

void AudioDefinition::SetToDefaultVolumePercent() {
    if (m_Provider) m_Provider->SetToDefaultPercent();
}

// --- AudioManager

void AudioManager::OnCreated() {
    Owner().SurviveSceneLoads();
    engine::MessageBus::Get().Subscribe(
        engine::Topic<>{ToString(Internal::Message::Type::OnBigWorldFirstTimeLoadFinished)},
        {this, &AudioManager::OnLoaded}, true);
}

void AudioManager::OnDestroyed() {
    engine::MessageBus::Get().Unsubscribe(
        engine::Topic<>{ToString(Internal::Message::Type::OnBigWorldFirstTimeLoadFinished)},
        {this, &AudioManager::OnLoaded}, true);
    Destroy();
}

void AudioManager::OnLoaded() {
    if (!IgnoreLoadEnd) SetVolumeBack();
}

bool AudioManager::IsBackground(const AudioDefinition& ad) {
    return ad.originType == AudioOrigin::AudioSource && ad.soundType == SoundType::Sound_Background;
}

AudioManager::List* AudioManager::ListOf(const AudioDefinition& ad) {
    switch (ad.originType) {
        case AudioOrigin::AudioInObject:
            return &m_soundInObject;
        case AudioOrigin::BasePlayer:
            return &m_basePlayer;
        case AudioOrigin::AudioSource:
            return &m_AduioEffect;
        default:
            return nullptr;
    }
}

void AudioManager::Regist(AudioDefinition& ad) {
    if (IsBackground(ad)) {
        m_AduioBackground = &ad;
        return ad.SetOriginVolumePercent(volume_bg);
    }
    List* list = ListOf(ad);
    if (!list) return;
    const engine::Ref<AudioDefinition> entry(&ad);
    if (std::ranges::find(*list, entry) == list->end()) list->push_back(entry);
    ad.SetOriginVolumePercent(volume_effect);
}

void AudioManager::UnRegist(AudioDefinition& ad) {
    if (IsBackground(ad)) {
        // Reset the pointer only if it still refers to this sound: another one may have become the background
        // music.
        if (m_AduioBackground == &ad) m_AduioBackground = nullptr;
        return;
    }
    if (List* list = ListOf(ad)) std::erase(*list, engine::Ref<AudioDefinition>(&ad));
    if (ad.originType == AudioOrigin::BasePlayer) ad.SetOriginVolumePercent(volume_effect);
}

void AudioManager::UpdateVolumeBG(float v) {
    volume_bg = v;
    if (m_AduioBackground) m_AduioBackground->SetOriginVolumePercent(v);
}

void AudioManager::UpdateVolumeEffect(float v) {
    volume_effect = v;
    for (List* list : {&m_AduioEffect, &m_basePlayer, &m_soundInObject}) {
        std::erase_if(*list, [](const auto& entry) { return !entry; });
        // Use a copy of the list: deactivating an object may remove other sounds from it.
        const List now = *list;
        for (const auto& entry : now) {
            if (entry) entry->SetOriginVolumePercent(v);
        }
    }
}

void AudioManager::SetVolumeBack() {
    UpdateVolumeBG(1);
    UpdateVolumeEffect(1);
}

void AudioManager::SetAudioIfNotPresent(engine::SceneObject& gameObject, AudioOrigin audioOrigin,
                                        SoundType soundType) {
    if (gameObject.GetComponent<AudioDefinition>()) return;
    const auto sound = gameObject.AddComponent<AudioDefinition>();
    sound->originGo = &gameObject;
    sound->originType = audioOrigin;
    sound->soundType = soundType;
}

}  // namespace Telvo::VR::Vask::Global
