#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>

#include "client/core/assets/GameObjectPool.h"
#include "client/framework/Singleton.h"
#include "engine/assets/LoadRequest.h"
#include "engine/audio/AudioSource.h"

namespace Telvo::Zuzi::QEL::MetaCore {

/// Plays short sounds by their catalog keys. Any number of sounds can play at once.
///
/// The callback `Complete` runs when the sound has ended. It also runs if the sound doesn't exist, so that
/// callers never wait forever. The singleton is created on first use. It survives scene loads, and so do its
/// audio sources.
class AudioEffectPlayer : public VR::Singleton2<AudioEffectPlayer> {
public:
    using Completion = std::function<void()>;

    /// Plays the sound on a free audio source. If `effectName` is empty, does nothing and never calls
    /// `Complete`.
    void PlayEffect(const std::string& effectName, Completion Complete = nullptr);
    /// Plays the sound on `source`. Calling Stop() on the source also cancels a sound that is still loading.
    void PlayEffect(engine::AudioSource* source, const std::string& effectName,
                    Completion Complete = nullptr);

    /// Loads a sound from the current space's package, or else from the client's own assets. Returns null if
    /// neither has it.
    static engine::Task<engine::Asset<engine::AudioClip>> LoadClip(std::string key);

    void OnCreated() override { Owner().SurviveSceneLoads(); }

    BOOST_DESCRIBE_CLASS(AudioEffectPlayer, (VR::Singleton2<AudioEffectPlayer>), (), (), ())

private:
    engine::Task<> PlayPooled(std::string effectName, Completion complete);
    engine::Task<> LoadPool();
    static engine::Task<> Play(engine::Ref<engine::AudioSource> source, std::string effectName);
    engine::Task<> PlayOn(engine::Ref<engine::AudioSource> source, std::string effectName,
                          Completion complete);

    /// Loads the template for the audio sources in the pool. Null before the first sound, and after a failed
    /// load.
    std::shared_ptr<engine::AssetLoad<engine::Template>> m_templateLoad;
    std::optional<GameObjectPool> _effectPool;
};

}  // namespace Telvo::Zuzi::QEL::MetaCore
