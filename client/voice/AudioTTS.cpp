#include "client/voice/AudioTTS.h"

#include "client/core/assets/AssetsCenter.h"
#include "client/framework/LoggerUtils.h"
#include "client/voice/AudioEffectPlayer.h"

namespace Telvo::Zuzi::QEL::MetaCore {

void AudioTTS::OnCreated() {
    m_Audio = GetComponent<engine::AudioSource>().Get();
    if (m_Audio) m_Audio->loop = Loop;
    if (PlayOnAwake) Play();
}

void AudioTTS::Play() {
    m_speaking.Stop();
    m_speaking = StartTask(Speak(TTSKey));
}

void AudioTTS::Stop() {
    if (m_Audio) m_Audio->Stop();
}

/// Plays the recorded prompt for `key`, and raises OnPlayEnd when it has ended.
engine::Task<> AudioTTS::Speak(std::string key) {
    const uint32_t stopsBefore = m_Audio ? m_Audio->StopCount() : 0;
    const engine::Asset<engine::AudioClip> prompt = co_await AudioEffectPlayer::LoadClip(
        AssetsCenter::GetAssetsPath(engine::Format("Audio/Voice/{0}.wav", key)));
    if (!prompt || !m_Audio) {
        OnTTSError.Raise(engine::Format("There is no prompt \"{0}\", or no AudioSource", key));
        co_return;
    }

    const bool wasStoppedWhileLoading = m_Audio->StopCount() != stopsBefore;
    if (wasStoppedWhileLoading) co_return;
    m_Audio->SetClip(prompt);
    m_Audio->Play();

    // Check once a second, so OnPlayEnd can be up to a second late.
    while (m_Audio->IsPlaying()) co_await engine::Seconds(1);
    APPFramework::Utility::LoggerUtils::Log("Play End");
    OnPlayEnd.Raise();
}

}  // namespace Telvo::Zuzi::QEL::MetaCore
