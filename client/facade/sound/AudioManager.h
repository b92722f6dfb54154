#pragma once

#include <memory>
#include <vector>

#include "client/framework/Singleton.h"
#include "engine/scene/SceneObject.h"

namespace Telvo::VR::Vask::Global {

/// Where an object's sound comes from.
enum class AudioOrigin : int32_t {
    AudioSource = 0,
    /// Nobody's business here.
    VideoPlayer = 1,
    /// A MediaPlayerCtrlX.
    BasePlayer = 2,
    /// The object sounds while it is switched on.
    AudioInObject = 3,
};
BOOST_DESCRIBE_ENUM(AudioOrigin, AudioSource, VideoPlayer, BasePlayer, AudioInObject)

enum class SoundType : int32_t { Sound_Background = 0, Sound_Effect, Sound_Player, Sound_RTC_AI };
BOOST_DESCRIBE_ENUM(SoundType, Sound_Background, Sound_Effect, Sound_Player, Sound_RTC_AI)

/// Knows how one kind of sound gets louder. Does nothing once that sound is gone.
class AudioProvider {
public:
    virtual ~AudioProvider() = default;
    virtual bool IsPlaying() = 0;
    /// Of the loudness that the scene gave it.
    virtual void SetOriginVolumePercent(float volumePercent) = 0;
    virtual void SetToDefaultPercent() { SetOriginVolumePercent(1); }
};

/// Marks an object that sounds, so that the user's volumes count for it.
class AudioDefinition : public engine::Component {
public:
    SoundType soundType = SoundType::Sound_Background;
    AudioOrigin originType = AudioOrigin::AudioSource;
    engine::Ref<engine::SceneObject> originGo;

    bool IsPlaying() const { return m_Provider && m_Provider->IsPlaying(); }
    void SetOriginVolumePercent(float volumePercent);
    void SetToDefaultVolumePercent();

    void OnStarted() override;
    void OnDestroyed() override;

    BOOST_DESCRIBE_CLASS(AudioDefinition, (engine::Component), (soundType, originType, originGo), (), ())

private:
    std::unique_ptr<AudioProvider> m_Provider;
};

/// The volumes of a scene's sounds: one for the music, one for all else. Everything is silent until the first
/// world has loaded.
class AudioManager : public Singleton2<AudioManager> {
public:
    /// The end of the loading changes no volume.
    bool IgnoreLoadEnd = false;

    /// 0 to 1, of what each sound has by itself.
    void UpdateVolumeBG(float v);
    void UpdateVolumeEffect(float v);
    /// Both are full again.
    void SetVolumeBack();
    void SetAudioIfNotPresent(engine::SceneObject& gameObject, AudioOrigin audioOrigin, SoundType soundType);

    // --- For AudioDefinition

    void Regist(AudioDefinition& ad);
    void UnRegist(AudioDefinition& ad);

    void OnCreated() override;
    void OnDestroyed() override;

    BOOST_DESCRIBE_CLASS(AudioManager, (Singleton2<AudioManager>), (), (), ())

private:
    using List = std::vector<engine::Ref<AudioDefinition>>;
    /// None for what isn't managed.
    List* ListOf(const AudioDefinition& ad);
    static bool IsBackground(const AudioDefinition& ad);
    void OnLoaded();

    engine::Ref<AudioDefinition> m_AduioBackground;
    List m_AduioEffect, m_basePlayer, m_soundInObject;
    float volume_bg = 0, volume_effect = 0;
};

}  // namespace Telvo::VR::Vask::Global
