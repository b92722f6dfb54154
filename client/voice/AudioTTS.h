#pragma once

#include <string>

#include "engine/audio/AudioSource.h"
#include "engine/base/Event.h"
#include "engine/scene/SceneObject.h"

namespace Telvo::Zuzi::QEL::MetaCore {

/// Plays recorded voice prompts on the AudioSource of the same object. The key "hello" stands for the
/// client's asset "Audio/Voice/hello.wav".
class AudioTTS : public engine::Component {
public:
    bool PlayOnAwake = false, Loop = false;
    std::string TTSKey;

    /// Never raised. Kept because scripts subscribe to it.
    engine::Event<const std::string&> OnTTSStringComplete;
    /// Raised with an error message if there's no prompt for the key, or no AudioSource.
    engine::Event<const std::string&> OnTTSError;
    /// Raised when a prompt has ended or was stopped, with a delay of up to a second. Not raised if the
    /// prompt was stopped while it was loading, or if Play() has replaced it by another one.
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
