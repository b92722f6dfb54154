#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>

#include "client/core/assets/GameObjectPool.h"
#include "client/framework/Singleton.h"
#include "engine/assets/Loading.h"
#include "engine/audio/AudioSource.h"

namespace Telvo::Zuzi::QEL::MetaCore {

/// Plays short sounds by their catalog keys, any number at once.
///
/// `Complete` comes when the sound has run out, and also when there is no such sound: whoever waits for it
/// goes on. Made on first use; survives scene loads, as its sources do.
class AudioEffectPlayer : public VR::Singleton2<AudioEffectPlayer> {
public:
    using Completion = std::function<void()>;

    /// On a source of its own. An empty name plays nothing and completes nothing.
    void PlayEffect(const std::string& effectName, Completion Complete = nullptr);
    /// Stopping the source also ends what still loads.
    void PlayEffect(engine::AudioSource* source, const std::string& effectName,
                    Completion Complete = nullptr);

    /// From the packages of worlds, or else from the client's own content. None when neither has it.
    static engine::Task<engine::Asset<engine::AudioClip>> LoadClip(std::string key);

    void OnCreated() override { Owner().SurviveSceneLoads(); }

    BOOST_DESCRIBE_CLASS(AudioEffectPlayer, (VR::Singleton2<AudioEffectPlayer>), (), (), ())

private:
    engine::Task<> PlayPooled(std::string effectName, Completion complete);
    static engine::Task<> Play(engine::Ref<engine::AudioSource> source, std::string effectName);
    engine::Task<> PlayOn(engine::Ref<engine::AudioSource> source, std::string effectName,
                          Completion complete);

    /// Of the pool; loaded once.
    std::shared_ptr<engine::AssetLoad<engine::Template>> m_template;
    std::optional<GameObjectPool> _effectPool;
};

}  // namespace Telvo::Zuzi::QEL::MetaCore
