#pragma once

#include <string>

#include "engine/audio/AudioSource.h"
#include "engine/scene/SceneObject.h"

namespace Telvo::Zuzi::QEL::MetaCore {

/// Speaks a prompt by its key, from the audio source beside it.
///
/// There are no recordings yet: Play() keeps the key and stays silent.
class AudioTTS : public engine::Component {
public:
    std::string TTSKey;

    void Play() {}
    void Play(const std::string& tts) {
        TTSKey = tts;
        Play();
    }
    void Stop() {
        if (const auto source = GetComponent<engine::AudioSource>()) source->Stop();
    }

    BOOST_DESCRIBE_CLASS(AudioTTS, (engine::Component), (TTSKey), (), ())
};

}  // namespace Telvo::Zuzi::QEL::MetaCore
