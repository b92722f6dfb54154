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

/// After StopRecord(), OnFrame() still closes the microphone first, and then opens it again.
bool AudioRecord::StartRecord() {
    const bool isRecording = _mic && !m_mustClose;
    if (isRecording) return false;
    m_mustOpen = true;
    return true;
}

void AudioRecord::StopRecord() {
    if (_mic || m_mustOpen) m_mustClose = true;
    // If the microphone delivers nothing, ReadSamples() sets `m_mustOpen` to open it again. Cancel that.
    if (_mic) m_mustOpen = false;
}

/// Opens, reads or closes the microphone, depending on what was requested.
void AudioRecord::OnFrame() {
    const double now = engine::Now();
    if (_mic) {
        const bool shouldClose = std::exchange(m_mustClose, false);
        if (shouldClose)
            Close();
        else
            ReadSamples(now);
    } else if (m_mustOpen && m_mustClose) {
        // The recording was stopped before a microphone could be opened.
        m_mustOpen = false;
        m_mustClose = false;
        _retryTime.reset();
    } else if (m_mustOpen && !m_paused) {
        const bool hasJustFailed = _retryTime && now - *_retryTime < RetryInterval;
        if (!hasJustFailed) Open(now);
    }
}

/// Tries to open a microphone. If that fails, OnFrame() tries again after `RetryInterval` seconds.
void AudioRecord::Open(double now) {
    try {
        _mic = OpenDevice();
    } catch (const std::exception& error) {
        OnOpenFailed(now, error.what());
        return;
    }
    if (_mic)
        OnOpened(now);
    else
        OnOpenFailed(now, "There is none, or it may not be used");
}

/// Stores the time of the failure. OnFrame() tries again `RetryInterval` seconds later.
void AudioRecord::OnOpenFailed(double now, const std::string& reason) {
    _retryTime = now;
    // The next attempts may fail too. Log only the first one.
    const bool wasReported = std::exchange(m_loggedOpenFailure, true);
    if (!wasReported) LoggerUtils::LogWarning("No microphone yet: " + reason, "AudioRecord");
}

/// Prepares to read the microphone that was just opened, from the beginning of its clip.
void AudioRecord::OnOpened(double now) {
    m_loggedOpenFailure = false;
    const engine::AudioClip& clip = *_mic->Clip();
    LoggerUtils::Log(engine::Format("mic sampleRate={0} channels={1} samples={2} length={3}", clip.Rate(),
                                    clip.Channels(), clip.Frames(), clip.Length()),
                     "AudioRecord");
    _samples.resize(clip.Samples().size());
    m_mustOpen = false;
    _retryTime.reset();
    _lastDataTime = now;
    _lastPos = 0;

    _resampler48k.emplace(clip.Rate(), clip.Channels(), SAMPLE_RATE_48K);
    _resampler48k->ResampleData += {this, &AudioRecord::RaiseAudioData};
    AudioStart.Raise();
}

/// Opens the first microphone. Returns null if there is none, or if the user hasn't given permission.
std::shared_ptr<engine::Recording> AudioRecord::OpenDevice() {
    _deviceName.clear();
    if (!DeviceInterface::Instance()->HasUserAuthorizedPermission(PermissionType::Microphone)) return nullptr;
    const std::vector<std::string> devices = engine::Microphone::Devices();
    if (devices.empty()) return nullptr;
    _deviceName = devices.front();

    // Record at 48 kHz, or at the highest rate of a microphone that doesn't reach that. A highest rate of 0
    // means that any rate will do.
    const int highestRate = engine::Microphone::RatesOf(_deviceName).highest;
    const bool isBelow48k = highestRate != 0 && highestRate < SAMPLE_RATE_48K;
    const int rate = isBelow48k ? highestRate : SAMPLE_RATE_48K;
    return engine::Microphone::Open(_deviceName, /*loop=*/true, /*seconds=*/1, rate);
}

/// Passes on the sound that has arrived since the last frame.
void AudioRecord::ReadSamples(double now) {
    const engine::AudioClip& clip = *_mic->Clip();
    const size_t position = _mic->Running() ? _mic->Position() : _lastPos;
    // The microphone fills the clip again and again, so `position` can be before `_lastPos`.
    const size_t newFrames = (position + clip.Frames() - _lastPos) % clip.Frames();
    if (newFrames > 0) {
        _lastDataTime = now;
        const auto samples = std::span(_samples).first(newFrames * static_cast<size_t>(clip.Channels()));
        const size_t start = std::exchange(_lastPos, position);
        clip.Read(start, samples);
        // The resampler passes the converted sound to RaiseAudioData().
        _resampler48k->Offer(samples);
    }

    // If no samples arrive, not even silent ones, the microphone may be unplugged. Close it in the next
    // frame, and then open the first one that there is.
    const bool deliversNothing = now - *_lastDataTime >= RetryInterval;
    if (deliversNothing) {
        m_mustOpen = true;
        m_mustClose = true;
    }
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
    const bool wasStopping = std::exchange(m_mustClose, false);
    if (!wasStopping) m_mustOpen = true;
    Close();
}

void AudioRecord::OnDestroyed() {
    if (_mic) _mic->End();
}

}  // namespace Telvo::Zuzi::QEL::Rtc
