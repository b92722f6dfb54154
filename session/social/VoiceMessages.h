#pragma once

#include <map>

#include "engine/audio/AudioSource.h"
#include "engine/base/Event.h"

namespace Hotfix {

/// Records voice messages, which the user speaks while holding down a button. Players nearby can't hear the
/// user meanwhile.
class VoiceRecorder : public engine::Component {
public:
    /// Returns why the user can't record at the moment, as a key of the language table; null if they can.
    static const char* UnavailableReason();
    /// Returns whether the user is in a call. The microphone then belongs to the call.
    static bool IsInCall();

    /// Begins a recording. If one is running already, begins it again.
    void Begin();
    /// Stops recording and returns the samples: 16 kHz, mono. Empty if nothing was being recorded.
    std::vector<int16_t> End();
    bool IsRecording() const { return m_isRecording; }
    float Seconds() const;

    void OnCreated() override;
    void OnDisabled() override { End(); }

    BOOST_DESCRIBE_CLASS(VoiceRecorder, (engine::Component), (), (), ())

private:
    std::vector<int16_t> m_samples;
    bool m_isRecording = false;
};

/// Plays voice messages, one at a time. Caches downloaded messages for a while.
class VoicePlayer : public engine::Component {
public:
    /// Raised when a message has ended, was stopped or couldn't be played.
    engine::Event<> onEnded;

    /// Downloads and plays a voice message. If that fails, a toast tells the user.
    void Play(const std::string& url);
    void Stop();

    void OnCreated() override;
    void OnDisabled() override { Stop(); }

    BOOST_DESCRIBE_CLASS(VoicePlayer, (engine::Component), (), (), ())

private:
    using Clip = engine::Asset<engine::AudioClip>;

    engine::Task<> FetchAndPlay(std::string url);
    static engine::Task<Clip> Fetch(std::string url);

    engine::Ref<engine::AudioSource> m_source;
    std::map<std::string, Clip> m_clips;
    engine::TaskHandle m_task;
};

}  // namespace Hotfix
