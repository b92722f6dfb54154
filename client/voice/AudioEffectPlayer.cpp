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

engine::Task<> AudioEffectPlayer::PlayPooled(std::string effectName, Completion complete) {
    if (!m_template) m_template = Catalog::OfClient().LoadAsset<engine::Template>("audiosource.prefab");
    const auto load = m_template;
    co_await load;
    // If the audio source's template couldn't be loaded, reset `m_template`, so that the next sound tries
    // again.
    if (!load->Result() && m_template == load) m_template = nullptr;
    if (!_effectPool && load->Result()) _effectPool.emplace(&load->Result()->Root());
    if (_effectPool) {
        const engine::Ref<engine::SceneObject> player = _effectPool->Get(true);
        co_await Play(player->GetComponent<AudioSource>().Get(), std::move(effectName));
        _effectPool->Release(player.Get());
    }
    if (complete) complete();
}

engine::Task<> AudioEffectPlayer::PlayOn(engine::Ref<AudioSource> source, std::string effectName,
                                         Completion complete) {
    co_await Play(std::move(source), std::move(effectName));
    if (complete) complete();
}

engine::Task<> AudioEffectPlayer::Play(engine::Ref<AudioSource> source, std::string effectName) {
    const uint32_t stops = source ? source->StopCount() : 0;
    const engine::Asset<AudioClip> clip = co_await LoadClip(effectName);
    if (!clip) engine::LogWarning("There is no sound \"{0}\"", effectName);
    if (!clip || !source || source->StopCount() != stops) co_return;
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
