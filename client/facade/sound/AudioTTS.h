#pragma once

#include "client/voice/AudioTTS.h"

namespace Telvo::VR::Vask::Global {

/// Lets scene scripts play recorded voice prompts. Adds the client's own AudioTTS to its object and passes
/// calls on to it. See that class for the functions.
class AudioTTS : public engine::Component {
public:
    using Core = Zuzi::QEL::MetaCore::AudioTTS;

    bool PlayOnAwake = false, Loop = false;
    std::string TTSKey;
    engine::Event<const std::string&> OnTTSStringComplete, OnTTSError;
    engine::Event<> OnPlayEnd;

    void Play();
    void Play(const std::string& tts);
    void Stop();
    engine::AudioSource* GetAudioSource() const { return impl ? impl->GetAudioSource().Get() : nullptr; }

    void OnCreated() override;

    BOOST_DESCRIBE_CLASS(AudioTTS, (engine::Component), (PlayOnAwake, Loop, TTSKey), (), ())

private:
    engine::Ref<Core> impl;
};

}  // namespace Telvo::VR::Vask::Global
