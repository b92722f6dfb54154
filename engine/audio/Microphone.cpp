#include "engine/audio/Microphone.h"

#include <AL/al.h>
#include <AL/alc.h>
#include <SDL2/SDL.h>

#include <algorithm>

#include "engine/audio/Mixer.h"

namespace engine {

namespace {

/// Rate at which microphones record, unless they only support lower ones.
constexpr int PreferredRate = 48000;

bool SoundServerHangs() { return Mixer::Get() && Mixer::Get()->ServerHangs(); }

/// One of the system's microphones, through OpenAL.
class SystemMicrophone final : public MicrophoneDevice {
public:
    explicit SystemMicrophone(std::string name) : m_name(std::move(name)) {}
    ~SystemMicrophone() override { End(); }

    std::string Name() const override { return m_name; }
    bool Begin(int rate) override {
        // Opening a microphone would block while the server hangs.
        if (SoundServerHangs()) return false;
        const ALCsizei bufferSize = rate;  // one second of sound
        m_device =
            alcCaptureOpenDevice(m_name.c_str(), static_cast<ALCuint>(rate), AL_FORMAT_MONO16, bufferSize);
        if (m_device) alcCaptureStart(m_device);
        return m_device != nullptr;
    }
    void End() override {
        if (m_device) alcCaptureCloseDevice(m_device);
        m_device = nullptr;
    }
    void Read(double /*seconds*/, std::vector<float>& samples) override {
        ALCint count = 0;
        alcGetIntegerv(m_device, ALC_CAPTURE_SAMPLES, 1, &count);
        m_raw.resize(static_cast<size_t>(count));
        alcCaptureSamples(m_device, m_raw.data(), count);
        for (const int16_t sample : m_raw) samples.push_back(static_cast<float>(sample) / 32768);
    }

private:
    std::string m_name;
    ALCdevice* m_device = nullptr;
    std::vector<int16_t> m_raw;
};

/// See MicrophoneFromClip().
class ClipMicrophone final : public MicrophoneDevice {
public:
    explicit ClipMicrophone(Asset<AudioClip> clip) : m_clip(std::move(clip)) {}

    std::string Name() const override { return m_clip->name; }
    int LowestRate() const override { return m_clip->Rate(); }
    int HighestRate() const override { return m_clip->Rate(); }
    bool Begin(int) override { return true; }
    void End() override {}
    void Read(double seconds, std::vector<float>& samples) override {
        m_framesDue += seconds * m_clip->Rate();
        for (; m_framesDue >= 1; m_framesDue -= 1) {
            m_frame.resize(static_cast<size_t>(m_clip->Channels()));
            m_clip->Read(m_position, m_frame);
            ++m_position;
            // Microphones have a single channel, so use only the first one.
            samples.push_back(m_frame[0]);
        }
    }

private:
    Asset<AudioClip> m_clip;
    std::vector<float> m_frame;
    /// Number of frames that have been read so far.
    size_t m_position = 0;
    /// Number of frames whose time has come, but that haven't been read yet. Keeps the fraction of a frame
    /// until the next call of Read().
    double m_framesDue = 0;
};

/// An open microphone, shared by all recordings from it.
struct Capture {
    std::shared_ptr<MicrophoneDevice> device;
    int rate = 0;
    std::vector<std::shared_ptr<Recording>> recordings;
};

struct State {
    /// The microphones from SetDevices(), or `std::nullopt` while the system's microphones are used.
    std::optional<std::vector<std::shared_ptr<MicrophoneDevice>>> customDevices;
    std::vector<Capture> captures;
    /// What the current microphone has recorded since the last frame.
    std::vector<float> samples;
};

/// Returns the state, which is never destroyed. So microphones that are still open aren't closed at exit.
State& TheState() {
    static State& state = *new State;
    return state;
}

std::vector<std::string> SystemMicrophoneNames() {
    static std::vector<std::string> names;
    // If the sound server seems to hang, return the names from an earlier call, because a request could
    // block. If there are no names yet, ask the server anyway: the speaker may just be suspended.
    if (!names.empty() && SoundServerHangs()) return names;
    names.clear();

    // Return early if there is no microphone, because callers then ask again and again. Unlike OpenAL, SDL
    // finds this out without a request to the sound server.
    if (SDL_GetNumAudioDevices(/*iscapture=*/1) == 0) return names;

    // OpenAL returns the names one behind the other, each followed by a zero. An empty name ends the list.
    const char* name = alcGetString(nullptr, ALC_CAPTURE_DEVICE_SPECIFIER);
    while (name && *name) {
        names.emplace_back(name);
        name += names.back().size() + 1;
    }

    // Remove the system's default microphone if it's the only one: OpenAL lists it even if there is no
    // microphone.
    if (names == std::vector<std::string>{"ALSA Default"}) names.clear();
    // Remove monitors, which record what the speakers play. Sound servers list them as microphones, even if
    // there is no real microphone.
    std::erase_if(names, [](const std::string& listed) { return listed.starts_with("Monitor of "); });
    return names;
}

std::shared_ptr<MicrophoneDevice> FindDevice(const std::string& name) {
    // Use a microphone that is already open, so that all recordings from it share one device.
    for (const Capture& capture : TheState().captures) {
        if (capture.device->Name() == name && capture.device->IsConnected()) return capture.device;
    }

    // If the system has no microphone with this name, its Begin() will fail.
    if (!TheState().customDevices) return std::make_shared<SystemMicrophone>(name);
    for (const auto& device : *TheState().customDevices) {
        if (device->Name() == name && device->IsConnected()) return device;
    }
    return nullptr;
}

/// Returns the capture of `device`: the open device with its recordings. Opens the device first if nothing
/// records from it yet. Returns null if it can't be opened. The pointer is valid until `captures` changes.
Capture* FindOrOpenCapture(const std::shared_ptr<MicrophoneDevice>& device) {
    std::vector<Capture>& captures = TheState().captures;
    for (Capture& capture : captures) {
        if (capture.device == device) return &capture;
    }

    const bool takesAnyRate = device->HighestRate() == 0;
    const int rate = takesAnyRate ? PreferredRate : std::min(device->HighestRate(), PreferredRate);
    const bool isOpen = device->Begin(rate);
    if (!isOpen) return nullptr;
    captures.push_back({.device = device, .rate = rate, .recordings = {}});
    return &captures.back();
}

}  // namespace

Recording::Recording(std::string device, bool loop, size_t frames, int rate)
    : m_device(std::move(device)),
      m_clip(Asset<AudioClip>::Make("Microphone", frames, 1, rate)),
      m_loop(loop) {}

/// Converts the samples, which have `rate` samples per second, and writes them to the clip.
void Recording::Append(const std::vector<float>& samples, int rate) {
    Resample(samples, rate);

    const size_t length = m_clip->Frames();
    const size_t count = m_loop ? m_converted.size() : std::min(m_converted.size(), length - m_position);
    m_clip->Write(m_position, std::span(m_converted).first(count));
    m_position += count;

    const bool isFull = !m_loop && m_position == length;
    if (isFull) m_running = false;
    if (m_loop) m_position %= length;
}

/// Converts the samples to the clip's rate by linear interpolation. Puts them into `m_converted`.
void Recording::Resample(const std::vector<float>& samples, int rate) {
    m_converted.clear();
    // `m_phase` is the position of the next converted sample: 0 at the last sample, 1 at the current one.
    const double step = static_cast<double>(rate) / m_clip->Rate();
    for (const float sample : samples) {
        // Interpolate all samples of the clip that lie between the last sample and this one.
        for (; m_phase < 1; m_phase += step)
            m_converted.push_back(m_last + (sample - m_last) * static_cast<float>(m_phase));
        m_phase -= 1;
        m_last = sample;
    }
}

std::vector<std::string> Microphone::Devices() {
    // SetDevices() may have replaced the system's microphones.
    if (!TheState().customDevices) return SystemMicrophoneNames();
    std::vector<std::string> names;
    for (const auto& device : *TheState().customDevices) {
        if (device->IsConnected()) names.push_back(device->Name());
    }
    return names;
}

Microphone::Rates Microphone::RatesOf(const std::string& device) {
    const auto found = FindDevice(device);
    return found ? Rates{found->LowestRate(), found->HighestRate()} : Rates{};
}

std::shared_ptr<Recording> Microphone::Open(const std::string& name, bool loop, int seconds, int rate) {
    const std::vector<std::string> names = Devices();
    if (names.empty() || seconds <= 0 || rate <= 0) return nullptr;

    const std::shared_ptr<MicrophoneDevice> device = FindDevice(name.empty() ? names.front() : name);
    if (!device) return nullptr;
    Capture* capture = FindOrOpenCapture(device);
    if (!capture) return nullptr;

    const size_t frames = static_cast<size_t>(seconds) * static_cast<size_t>(rate);
    auto recording = std::make_shared<Recording>(device->Name(), loop, frames, rate);
    capture->recordings.push_back(recording);
    return recording;
}

void Microphone::Update(double seconds) {
    State& state = TheState();
    // While the sound server hangs, microphones that aren't needed stay open, since closing them would block.
    const bool canClose = !SoundServerHangs();
    for (Capture& capture : state.captures) {
        state.samples.clear();
        if (capture.device->IsConnected()) capture.device->Read(seconds, state.samples);
        for (const auto& recording : capture.recordings) {
            if (!capture.device->IsConnected()) recording->End();
            if (recording->Running()) recording->Append(state.samples, capture.rate);
        }

        // Remove recordings that have ended or that no caller refers to any more.
        std::erase_if(capture.recordings, [](const auto& recording) {
            return !recording->Running() || recording.use_count() == 1;
        });
        if (canClose && capture.recordings.empty()) capture.device->End();
    }

    // Remove the microphones that were closed above.
    std::erase_if(state.captures,
                  [&](const Capture& capture) { return canClose && capture.recordings.empty(); });
}

void Microphone::SetDevices(std::vector<std::shared_ptr<MicrophoneDevice>> devices) {
    for (Capture& capture : TheState().captures) capture.device->End();
    TheState().captures.clear();
    TheState().customDevices = std::move(devices);
}

std::shared_ptr<MicrophoneDevice> MicrophoneFromClip(Asset<AudioClip> clip) {
    return std::make_shared<ClipMicrophone>(std::move(clip));
}

}  // namespace engine
