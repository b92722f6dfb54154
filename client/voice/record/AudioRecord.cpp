#include "client/voice/record/AudioRecord.h"

#include "client/framework/LoggerUtils.h"
#include "client/framework/device/DeviceInterface.h"
#include "engine/scene/Application.h"

namespace Telvo::Zuzi::QEL::Rtc {

using APPFramework::Native::DeviceInterface;
using APPFramework::Native::PermissionType;
using APPFramework::Utility::LoggerUtils;

namespace {

/// Seconds until a microphone is opened again, after a failed attempt or if the open microphone delivers no
/// sound.
constexpr double RetryInterval = 1;

}  // namespace

bool AudioRecord::StartRecord() {
    if (_mic && !_stopping) return false;
    _starting = true;
    return true;
}

void AudioRecord::StopRecord() {
    if (_mic || _starting) _stopping = true;
    // If the microphone delivers nothing, ReadSamples() sets `_starting` to open it again. Cancel that.
    if (_mic) _starting = false;
}

void AudioRecord::OnFrame() {
    const double now = engine::Now();
    if (_mic) {
        if (std::exchange(_stopping, false))
            Close();
        else
            ReadSamples(now);
    } else if (_starting && _stopping) {
        _starting = _stopping = false;
        _retryTime.reset();
    } else if (_starting && !m_paused && !(_retryTime && now - *_retryTime < RetryInterval)) {
        Open(now);
    }
}

void AudioRecord::Open(double now) {
    std::string reason = "There is none, or it may not be used";
    try {
        _mic = OpenDevice();
    } catch (const std::exception& error) {
        reason = error.what();
    }
    if (!_mic) {
        _retryTime = now;
        if (!std::exchange(m_reported, true))
            LoggerUtils::LogWarning("No microphone yet: " + reason, "AudioRecord");
        return;
    }
    m_reported = false;
    const engine::AudioClip& clip = *_mic->Clip();
    LoggerUtils::Log(engine::Format("mic sampleRate={0} channels={1} samples={2} length={3}", clip.Rate(),
                                    clip.Channels(), clip.Frames(), clip.Length()),
                     "AudioRecord");
    _samples.resize(clip.Samples().size());
    _starting = false;
    _retryTime.reset();
    _lastDataTime = now;
    _lastPos = 0;
    _resampler48k.emplace(clip.Rate(), clip.Channels(), SAMPLE_RATE_48K);
    _resampler48k->ResampleData += {this, &AudioRecord::RaiseAudioData};
    AudioStart.Raise();
}

std::shared_ptr<engine::Recording> AudioRecord::OpenDevice() {
    _deviceName.clear();
    if (!DeviceInterface::Instance()->HasUserAuthorizedPermission(PermissionType::Microphone)) return nullptr;
    const std::vector<std::string> devices = engine::Microphone::Devices();
    if (devices.empty()) return nullptr;
    _deviceName = devices.front();
    const int highest = engine::Microphone::RatesOf(_deviceName).highest;
    const bool slow = highest != 0 && highest < SAMPLE_RATE_48K;
    return engine::Microphone::Open(_deviceName, true, 1, slow ? highest : SAMPLE_RATE_48K);
}

void AudioRecord::ReadSamples(double now) {
    const engine::AudioClip& clip = *_mic->Clip();
    const size_t place = _mic->Running() ? _mic->Position() : _lastPos;
    if (const size_t frames = (place + clip.Frames() - _lastPos) % clip.Frames()) {
        _lastDataTime = now;
        const auto samples = std::span(_samples).first(frames * static_cast<size_t>(clip.Channels()));
        clip.Read(std::exchange(_lastPos, place), samples);
        _resampler48k->Offer(samples);
    }
    if (now - *_lastDataTime >= RetryInterval) _starting = _stopping = true;
}

void AudioRecord::Close() {
    _mic->End();
    _mic = nullptr;
    _resampler48k.reset();
    AudioStop.Raise();
}

void AudioRecord::OnPause(bool paused) {
    m_paused = paused;
    if (!paused || !_mic) return;
    // Record again after the pause, unless the recording was about to stop.
    if (!std::exchange(_stopping, false)) _starting = true;
    Close();
}

void AudioRecord::OnDestroyed() {
    if (_mic) _mic->End();
}

}  // namespace Telvo::Zuzi::QEL::Rtc
