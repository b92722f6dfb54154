#pragma once

#include <string>

#include "engine/audio/AudioSource.h"
#include "engine/base/Event.h"
#include "engine/scene/SceneObject.h"

namespace Telvo::Zuzi::QEL::MetaCore {

/// Speaks prompts by their keys, from the audio source beside it. The prompt "hello" is the sound
/// "Audio/Voice/hello.wav" among the client's assets.
class AudioTTS : public engine::Component {
public:
    bool PlayOnAwake = false, Loop = false;
    std::string TTSKey;

    /// Kept for scripts that listen to it.
    engine::Event<const std::string&> OnTTSStringComplete;
    /// There is no such prompt.
    engine::Event<const std::string&> OnTTSError;
    /// Up to a second after the end, or after Stop().
    engine::Event<> OnPlayEnd;

    void Play();
    void Play(const std::string& tts) {
        TTSKey = tts;
        Play();
    }
    void Stop();
    engine::Maybe<engine::AudioSource> GetAudioSource() const { return m_Audio.Get(); }

    void OnCreated() override;

    BOOST_DESCRIBE_CLASS(AudioTTS, (engine::Component), (PlayOnAwake, Loop, TTSKey), (), ())

private:
    engine::Task<> Speak(std::string key);

    engine::Ref<engine::AudioSource> m_Audio;
    engine::TaskHandle m_speaking;
};

}  // namespace Telvo::Zuzi::QEL::MetaCore
