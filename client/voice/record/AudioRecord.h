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

/// Records from the first microphone, whatever it delivers, as 48 kHz, one channel, 16 bits.
///
/// Starts and stops with the next frame. While it can't start, it tries again each second. A microphone that
/// delivers nothing for a second is opened anew: another one may have taken its place. AudioRecordManager has
/// the only one.
class AudioRecord : public engine::Component {
public:
    static constexpr int32_t SAMPLE_RATE_8K = 8000, SAMPLE_RATE_16K = 16000, SAMPLE_RATE_48K = 48000;

    /// False when it records already.
    bool StartRecord();
    void StopRecord();
    /// It is to record, and the last try found no microphone.
    bool IsMissing() const { return _starting && _retryTime; }

    engine::Event<> AudioStart, AudioStop;
    /// Valid during the call.
    engine::Event<std::span<const uint8_t>> AudioData;

    void OnFrame() override;
    /// The system takes the microphone away from a paused application.
    void OnPause(bool paused) override;
    void OnDestroyed() override;

    BOOST_DESCRIBE_CLASS(AudioRecord, (engine::Component), (), (), ())

private:
    void Open(double now);
    std::shared_ptr<engine::Recording> OpenDevice();
    void Take(double now);
    void Close();
    void Forward(std::span<const uint8_t> data) { AudioData.Raise(data); }

    std::shared_ptr<engine::Recording> _mic;
    std::string _deviceName;
    /// Requests for the next frame.
    bool _starting = false, _stopping = false;
    /// In the recording, in frames.
    size_t _lastPos = 0;
    // In game time.
    std::optional<double> _lastDataTime, _retryTime;
    std::vector<float> _samples;
    std::optional<AudioResampler> _resampler48k;
    /// Nothing opens meanwhile.
    bool m_paused = false;
    /// The log knows that there is no microphone.
    bool m_reported = false;
};

}  // namespace Telvo::Zuzi::QEL::Rtc
