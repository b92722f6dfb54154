#pragma once

#include <map>

#include "engine/audio/AudioSource.h"
#include "engine/base/Event.h"

namespace Hotfix {

/// Writes down a voice message while its button is held. The people around hear silence meanwhile.
class VoiceRecorder : public engine::Component {
public:
    /// Why there can't be one at present, as a key of the language table; none when there can.
    static const char* Obstacle();
    /// The call has the microphone.
    static bool IsInCall();

    void Begin();
    /// What was said: 16,000 samples a second.
    std::vector<int16_t> End();
    bool IsRecording() const { return m_records; }
    float Seconds() const;

    void OnCreated() override;
    void OnDisabled() override { End(); }

    BOOST_DESCRIBE_CLASS(VoiceRecorder, (engine::Component), (), (), ())

private:
    std::vector<int16_t> m_samples;
    bool m_records = false;
};

/// Plays voice messages, one at a time. Each is fetched once.
class VoicePlayer : public engine::Component {
public:
    /// It's over, or was stopped.
    engine::Event<> onEnded;

    /// Tells the user when it can't be played.
    void Play(const std::string& address);
    void Stop();

    void OnCreated() override;
    void OnDisabled() override { Stop(); }

    BOOST_DESCRIBE_CLASS(VoicePlayer, (engine::Component), (), (), ())

private:
    using Clip = engine::Asset<engine::AudioClip>;

    engine::Task<> Follow(std::string address);
    static engine::Task<Clip> Fetch(std::string address);

    engine::Ref<engine::AudioSource> m_source;
    std::map<std::string, Clip> m_clips;
    engine::TaskHandle m_task;
};

}  // namespace Hotfix
