#include "client/voice/AudioEffectPlayer.h"

#include "engine/assets/Catalog.h"
#include "engine/base/Log.h"

namespace Telvo::Zuzi::QEL::MetaCore {

using engine::AudioClip;
using engine::AudioSource;
using engine::Catalog;

void AudioEffectPlayer::PlayEffect(const std::string& effectName, Completion Complete) {
    if (!effectName.empty()) StartTask(PlayPooled(effectName, std::move(Complete)));
}

void AudioEffectPlayer::PlayEffect(AudioSource* source, const std::string& effectName, Completion Complete) {
    StartTask(PlayOn(source, effectName, std::move(Complete)));
}

/// Plays a sound on a free audio source. Calls `complete` when it has ended, and also if there is no such
/// sound.
engine::Task<> AudioEffectPlayer::PlayPooled(std::string effectName, Completion complete) {
    co_await LoadPool();
    if (_effectPool) {
        const engine::Ref<engine::SceneObject> pooled = _effectPool->Get(/*survivesSceneLoads=*/true);
        co_await Play(pooled->GetComponent<AudioSource>().Get(), std::move(effectName));
        _effectPool->Release(pooled.Get());
    }
    if (complete) complete();
}

/// Creates `_effectPool` if it doesn't exist yet. It still doesn't exist afterwards if the template for its
/// audio sources can't be loaded.
engine::Task<> AudioEffectPlayer::LoadPool() {
    if (!m_templateLoad)
        m_templateLoad = Catalog::OfClient().LoadAsset<engine::Template>("audiosource.prefab");
    // During the wait, another sound may replace `m_templateLoad` or create the pool.
    const auto load = m_templateLoad;
    co_await load;

    if (load->Result()) {
        if (!_effectPool) _effectPool.emplace(&load->Result()->Root());
    } else if (m_templateLoad == load) {
        // Let the next sound try again, unless another one has already started a new attempt.
        m_templateLoad = nullptr;
    }
}

engine::Task<> AudioEffectPlayer::PlayOn(engine::Ref<AudioSource> source, std::string effectName,
                                         Completion complete) {
    co_await Play(std::move(source), std::move(effectName));
    if (complete) complete();
}

/// Plays a sound on `source`, and ends when the sound has ended. If there is no such sound, or the source is
/// stopped before the sound has been loaded, ends without playing.
engine::Task<> AudioEffectPlayer::Play(engine::Ref<AudioSource> source, std::string effectName) {
    const uint32_t stopsBefore = source ? source->StopCount() : 0;
    const engine::Asset<AudioClip> clip = co_await LoadClip(effectName);
    if (!clip) engine::LogWarning("There is no sound \"{0}\"", effectName);
    if (!clip || !source) co_return;

    const bool wasStoppedWhileLoading = source->StopCount() != stopsBefore;
    if (wasStoppedWhileLoading) co_return;
    source->SetClip(clip);
    source->Play();
    co_await engine::Seconds(clip->Length());
}

engine::Task<engine::Asset<AudioClip>> AudioEffectPlayer::LoadClip(std::string key) {
    for (Catalog* catalog : {&Catalog::OfSpace(), &Catalog::OfClient()}) {
        const auto load = catalog->LoadAsset<AudioClip>(key);
        co_await load;
        if (load->Result()) co_return load->Result();
    }
    co_return engine::Asset<AudioClip>();
}

}  // namespace Telvo::Zuzi::QEL::MetaCore
