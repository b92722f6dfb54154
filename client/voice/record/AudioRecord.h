#pragma once

#include <memory>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "client/voice/record/AudioResampler.h"
#include "engine/audio/Microphone.h"
#include "engine/scene/SceneObject.h"

namespace Telvo::Zuzi::QEL::Rtc {

/// Records from the first microphone, and converts the sound to 48 kHz, one channel and 16 bits.
///
/// StartRecord() and StopRecord() take effect in the next frame. If no microphone can be opened, the
/// component tries again every second. If the microphone delivers nothing for a second, the component closes
/// it and opens the first microphone again, which may now be a different one. AudioRecordManager has the only
/// instance.
class AudioRecord : public engine::Component {
public:
    static constexpr int32_t SAMPLE_RATE_8K = 8000, SAMPLE_RATE_16K = 16000, SAMPLE_RATE_48K = 48000;

    /// Requests a recording. Returns false if one is already running.
    bool StartRecord();
    void StopRecord();
    /// Returns whether a recording was requested, but the last attempt to open a microphone has failed.
    bool IsMissing() const { return m_mustOpen && _retryTime; }

    engine::Event<> AudioStart, AudioStop;
    /// Raised with recorded sound. The data is only valid during the call.
    engine::Event<std::span<const uint8_t>> AudioData;

    void OnFrame() override;
    /// Closes the microphone during a pause, because the system takes it away from paused applications.
    void OnPause(bool paused) override;
    void OnDestroyed() override;

    BOOST_DESCRIBE_CLASS(AudioRecord, (engine::Component), (), (), ())

private:
    void Open(double now);
    void OnOpened(double now);
    void OnOpenFailed(double now, const std::string& reason);
    std::shared_ptr<engine::Recording> OpenDevice();
    void ReadSamples(double now);
    void Close();
    void RaiseAudioData(std::span<const uint8_t> data) { AudioData.Raise(data); }

    /// The open microphone; null if there is none.
    std::shared_ptr<engine::Recording> _mic;
    std::string _deviceName;
    /// Whether to open or close the microphone in the next frame. If both are true, an open microphone is
    /// closed and then opened again.
    bool m_mustOpen = false, m_mustClose = false;
    /// Position up to which the microphone's clip has been read, in frames.
    size_t _lastPos = 0;
    // Times in seconds of game time. `_lastDataTime`: when sound last arrived. `_retryTime`: when the last
    // attempt to open a microphone failed.
    std::optional<double> _lastDataTime, _retryTime;
    std::vector<float> _samples;
    std::optional<AudioResampler> _resampler48k;
    /// Whether the application is paused. No microphone is opened during a pause.
    bool m_paused = false;
    /// Whether the log already says that no microphone can be opened.
    bool m_loggedOpenFailure = false;
};

}  // namespace Telvo::Zuzi::QEL::Rtc
