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
    void SetOriginVolumePercent(float relativeVolume) override {
        if (m_source) m_source->SetVolume(m_originVolume * relativeVolume);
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
    void SetOriginVolumePercent(float relativeVolume) override {
        if (const auto screen = FindMediaPlayer()) screen->SetVolume(relativeVolume);
    }

private:
    engine::Maybe<MediaPlayerCtrlX> FindMediaPlayer() const {
        return m_object ? m_object->GetComponent<MediaPlayerCtrlX>() : nullptr;
    }

    const engine::Ref<engine::SceneObject> m_object;
};

/// Controls everything that can be heard from an object. Silences it by deactivating the object.
class PoolsAudioProvider : public AudioProvider {
public:
    explicit PoolsAudioProvider(engine::SceneObject& object) : m_object(&object) {}
    bool IsPlaying() override { return m_object && m_object->Active(); }
    void SetOriginVolumePercent(float relativeVolume) override {
        constexpr float Audible = 0.01f;
        if (m_object) m_object->SetActive(relativeVolume > Audible);
    }

private:
    const engine::Ref<engine::SceneObject> m_object;
};

/// Returns the object that controls the volume of sounds with this origin. Returns null for
/// AudioOrigin::VideoPlayer, whose volume AudioManager doesn't change.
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

void AudioDefinition::SetOriginVolumePercent(float relativeVolume) {
    if (m_Provider) m_Provider->SetOriginVolumePercent(relativeVolume);
}

void AudioDefinition::SetToDefaultVolumePercent() {
    if (m_Provider) m_Provider->SetToDefaultPercent();
}

// --- AudioManager

void AudioManager::OnCreated() {
    Owner().SurviveSceneLoads();
    const engine::Topic<> worldLoaded{ToString(Internal::Message::Type::OnBigWorldFirstTimeLoadFinished)};
    engine::MessageBus::Get().Subscribe(worldLoaded, {this, &AudioManager::OnWorldLoaded},
                                        engine::Immediately);
}

void AudioManager::OnDestroyed() {
    const engine::Topic<> worldLoaded{ToString(Internal::Message::Type::OnBigWorldFirstTimeLoadFinished)};
    engine::MessageBus::Get().Unsubscribe(worldLoaded, {this, &AudioManager::OnWorldLoaded},
                                          engine::Immediately);
    // Despite its name, Destroy() only makes Singleton2 forget this instance.
    Destroy();
}

/// Makes all sounds audible when the world around the user has loaded. Until then, both volumes are 0 unless
/// they have been set.
void AudioManager::OnWorldLoaded() {
    if (!IgnoreLoadEnd) SetVolumeBack();
}

bool AudioManager::IsBackground(const AudioDefinition& sound) {
    return sound.originType == AudioOrigin::AudioSource && sound.soundType == SoundType::Sound_Background;
}

/// Returns the list for sounds with the `originType` of `sound`. Returns null for AudioOrigin::VideoPlayer,
/// whose volume AudioManager doesn't change.
AudioManager::List* AudioManager::ListOf(const AudioDefinition& sound) {
    switch (sound.originType) {
        case AudioOrigin::AudioInObject:
            return &m_soundingObjects;
        case AudioOrigin::BasePlayer:
            return &m_films;
        case AudioOrigin::AudioSource:
            return &m_effects;
        default:
            return nullptr;
    }
}

void AudioManager::Regist(AudioDefinition& sound) {
    if (IsBackground(sound)) {
        m_music = &sound;
        sound.SetOriginVolumePercent(m_musicVolume);
        return;
    }

    List* list = ListOf(sound);
    if (!list) return;
    const engine::Ref<AudioDefinition> entry(&sound);
    const bool isListed = std::ranges::find(*list, entry) != list->end();
    if (!isListed) list->push_back(entry);
    sound.SetOriginVolumePercent(m_effectVolume);
}

void AudioManager::UnRegist(AudioDefinition& sound) {
    if (IsBackground(sound)) {
        // Reset the pointer only if it still refers to this sound: another one may have become the background
        // music.
        if (m_music == &sound) m_music = nullptr;
        return;
    }
    if (List* list = ListOf(sound)) std::erase(*list, engine::Ref<AudioDefinition>(&sound));
    // A film can go on without its AudioDefinition, so give it the user's current volume once more.
    if (sound.originType == AudioOrigin::BasePlayer) sound.SetOriginVolumePercent(m_effectVolume);
}

void AudioManager::UpdateVolumeBG(float volume) {
    m_musicVolume = volume;
    if (m_music) m_music->SetOriginVolumePercent(volume);
}

void AudioManager::UpdateVolumeEffect(float volume) {
    m_effectVolume = volume;
    for (List* list : {&m_effects, &m_films, &m_soundingObjects}) {
        std::erase_if(*list, [](const auto& entry) { return !entry; });
        // Use a copy of the list: SetOriginVolumePercent() silences some sounds by deactivating their
        // objects, and scripts may then remove other sounds from the list.
        const List copy = *list;
        for (const engine::Ref<AudioDefinition>& entry : copy) {
            if (entry) entry->SetOriginVolumePercent(volume);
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
