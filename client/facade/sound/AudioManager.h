#pragma once

#include <memory>
#include <vector>

#include "client/framework/Singleton.h"
#include "engine/scene/SceneObject.h"

namespace Telvo::VR::Vask::Global {

/// Where an object's sound comes from.
enum class AudioOrigin : int32_t {
    AudioSource = 0,
    /// A video player's own sound. AudioManager doesn't change its volume.
    VideoPlayer = 1,
    /// The sound of the film that a MediaPlayerCtrlX on the object plays.
    BasePlayer = 2,
    /// Whatever can be heard while the object is active. AudioManager deactivates the object to silence it.
    AudioInObject = 3,
};
BOOST_DESCRIBE_ENUM(AudioOrigin, AudioSource, VideoPlayer, BasePlayer, AudioInObject)

enum class SoundType : int32_t { Sound_Background = 0, Sound_Effect, Sound_Player, Sound_RTC_AI };
BOOST_DESCRIBE_ENUM(SoundType, Sound_Background, Sound_Effect, Sound_Player, Sound_RTC_AI)

/// Controls the sound of one object. There is a subclass for each AudioOrigin that AudioManager handles. Does
/// nothing if the sound no longer exists.
class AudioProvider {
public:
    virtual ~AudioProvider() = default;
    virtual bool IsPlaying() = 0;
    /// Sets the volume relative to the one that the scene defines: 1 leaves it unchanged, 0 is silent.
    virtual void SetOriginVolumePercent(float relativeVolume) = 0;
    virtual void SetToDefaultPercent() { SetOriginVolumePercent(1); }
};

/// Marks an object's sound, so that AudioManager applies the user's volumes to it.
class AudioDefinition : public engine::Component {
public:
    SoundType soundType = SoundType::Sound_Background;
    AudioOrigin originType = AudioOrigin::AudioSource;
    engine::Ref<engine::SceneObject> originGo;

    bool IsPlaying() const { return m_Provider && m_Provider->IsPlaying(); }
    void SetOriginVolumePercent(float relativeVolume);
    void SetToDefaultVolumePercent();

    void OnStarted() override;
    void OnDestroyed() override;

    BOOST_DESCRIBE_CLASS(AudioDefinition, (engine::Component), (soundType, originType, originGo), (), ())

private:
    std::unique_ptr<AudioProvider> m_Provider;
};

/// Applies the user's volumes to a scene's sounds: one to the background music, one to all other sounds. Both
/// volumes are 0 until they are set.
class AudioManager : public Singleton2<AudioManager> {
public:
    /// If false, both volumes are set to 1 when OnBigWorldFirstTimeLoadFinished is posted: each time the
    /// parts of a world near the user have loaded.
    bool IgnoreLoadEnd = false;

    /// UpdateVolumeBG() sets the volume of the background music, UpdateVolumeEffect() that of all other
    /// sounds. `volume` goes from 0 to 1 and is relative to each sound's own volume.
    void UpdateVolumeBG(float volume);
    void UpdateVolumeEffect(float volume);
    /// Sets the volumes of the background music and of all other sounds to 1.
    void SetVolumeBack();
    /// Adds an AudioDefinition to an object, unless it has one. The AudioDefinition registers itself here
    /// when it starts.
    void SetAudioIfNotPresent(engine::SceneObject& gameObject, AudioOrigin audioOrigin, SoundType soundType);

    // --- For AudioDefinition

    /// Adds a sound, and gives it the user's volume: there is one for the background music, and one for all
    /// other sounds, the effects.
    void Regist(AudioDefinition& sound);
    /// Removes a sound, so that it no longer follows the user's volume.
    void UnRegist(AudioDefinition& sound);

    void OnCreated() override;
    void OnDestroyed() override;

    BOOST_DESCRIBE_CLASS(AudioManager, (Singleton2<AudioManager>), (), (), ())

private:
    using List = std::vector<engine::Ref<AudioDefinition>>;
    List* ListOf(const AudioDefinition& sound);
    static bool IsBackground(const AudioDefinition& sound);
    void OnWorldLoaded();

    engine::Ref<AudioDefinition> m_music;
    List m_effects, m_films, m_soundingObjects;
    float m_musicVolume = 0, m_effectVolume = 0;
};

}  // namespace Telvo::VR::Vask::Global
