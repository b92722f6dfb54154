#include "engine/audio/Microphone.h"

#include <AL/al.h>
#include <AL/alc.h>
#include <SDL2/SDL.h>

#include <algorithm>

#include "engine/audio/Mixer.h"

namespace engine {

namespace {

constexpr int CaptureRate = 48000;

bool SoundServerHangs() { return Mixer::Get() && Mixer::Get()->ServerHangs(); }

/// One of the system's microphones, through OpenAL.
class SystemMicrophone final : public MicrophoneDevice {
public:
    explicit SystemMicrophone(std::string name) : m_name(std::move(name)) {}
    ~SystemMicrophone() override { End(); }

    std::string Name() const override { return m_name; }
    bool Begin(int rate) override {
        if (SoundServerHangs()) return false;
        m_device = alcCaptureOpenDevice(m_name.c_str(), static_cast<ALCuint>(rate), AL_FORMAT_MONO16, rate);
        if (m_device) alcCaptureStart(m_device);
        return m_device != nullptr;
    }
    void End() override {
        if (m_device) alcCaptureCloseDevice(m_device);
        m_device = nullptr;
    }
    void Read(double, std::vector<float>& samples) override {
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

class ClipMicrophone final : public MicrophoneDevice {
public:
    explicit ClipMicrophone(Asset<AudioClip> clip) : m_clip(std::move(clip)) {}

    std::string Name() const override { return m_clip->name; }
    int LowestRate() const override { return m_clip->Rate(); }
    int HighestRate() const override { return m_clip->Rate(); }
    bool Begin(int) override { return true; }
    void End() override {}
    void Read(double seconds, std::vector<float>& samples) override {
        m_owed += seconds * m_clip->Rate();
        for (; m_owed >= 1; m_owed -= 1) {
            m_frame.resize(static_cast<size_t>(m_clip->Channels()));
            m_clip->Read(m_place++, m_frame);
            samples.push_back(m_frame[0]);
        }
    }

private:
    Asset<AudioClip> m_clip;
    std::vector<float> m_frame;
    size_t m_place = 0;
    double m_owed = 0;
};

/// An open microphone, shared by all recordings from it.
struct Capture {
    std::shared_ptr<MicrophoneDevice> device;
    int rate = 0;
    std::vector<std::shared_ptr<Recording>> recordings;
};

struct State {
    /// The microphones from SetDevices(), or `std::nullopt` while the system's microphones are used.
    std::optional<std::vector<std::shared_ptr<MicrophoneDevice>>> given;
    std::vector<Capture> captures;
    std::vector<float> samples;
};

State& TheState() {
    static State& state = *new State;
    return state;
}

std::vector<std::string> SystemNames() {
    static std::vector<std::string> names;
    // If the sound server seems to hang, return the names from an earlier call, because a request could
    // block. If there are no names yet, ask the server anyway: the speaker may just be suspended.
    if (!names.empty() && SoundServerHangs()) return names;
    names.clear();
    // Return early if there is no microphone, because callers then ask again and again. Unlike OpenAL, SDL
    // finds this out without a request to the sound server.
    if (SDL_GetNumAudioDevices(1) == 0) return names;
    const char* list = alcGetString(nullptr, ALC_CAPTURE_DEVICE_SPECIFIER);
    for (; list && *list; list += names.back().size() + 1) names.emplace_back(list);
    // Remove the system's default microphone if it's the only one: OpenAL lists it even if there is no
    // microphone.
    if (names == std::vector<std::string>{"ALSA Default"}) names.clear();
    // Remove monitors, which record what the speakers play. Sound servers list them as microphones, even if
    // there is no real microphone.
    std::erase_if(names, [](const std::string& name) { return name.starts_with("Monitor of "); });
    return names;
}

std::shared_ptr<MicrophoneDevice> FindDevice(const std::string& name) {
    for (const Capture& capture : TheState().captures) {
        if (capture.device->Name() == name && capture.device->IsConnected()) return capture.device;
    }
    if (!TheState().given) return std::make_shared<SystemMicrophone>(name);
    for (const auto& device : *TheState().given) {
        if (device->Name() == name && device->IsConnected()) return device;
    }
    return nullptr;
}

}  // namespace

Recording::Recording(std::string device, bool loop, size_t frames, int rate)
    : m_device(std::move(device)),
      m_clip(Asset<AudioClip>::Make("Microphone", frames, 1, rate)),
      m_loop(loop) {}

/// Converts the samples to the clip's rate by linear interpolation, and writes them to the clip.
void Recording::Append(const std::vector<float>& samples, int rate) {
    m_converted.clear();
    const double step = static_cast<double>(rate) / m_clip->Rate();
    for (const float sample : samples) {
        for (; m_phase < 1; m_phase += step)
            m_converted.push_back(m_last + (sample - m_last) * static_cast<float>(m_phase));
        m_phase -= 1;
        m_last = sample;
    }
    const size_t length = m_clip->Frames();
    const size_t room = m_loop ? m_converted.size() : std::min(m_converted.size(), length - m_position);
    m_clip->Write(m_position, std::span(m_converted).first(room));
    m_position += room;
    if (m_loop)
        m_position %= length;
    else if (m_position == length)
        m_running = false;
}

std::vector<std::string> Microphone::Devices() {
    if (!TheState().given) return SystemNames();
    std::vector<std::string> names;
    for (const auto& device : *TheState().given) {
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
    std::vector<Capture>& captures = TheState().captures;
    auto capture =
        std::find_if(captures.begin(), captures.end(), [&](const Capture& c) { return c.device == device; });
    if (capture == captures.end()) {
        const int captureRate =
            device->HighestRate() ? std::min(device->HighestRate(), CaptureRate) : CaptureRate;
        if (!device->Begin(captureRate)) return nullptr;
        captures.push_back({device, captureRate, {}});
        capture = captures.end() - 1;
    }
    auto recording = std::make_shared<Recording>(
        device->Name(), loop, static_cast<size_t>(seconds) * static_cast<size_t>(rate), rate);
    capture->recordings.push_back(recording);
    return recording;
}

void Microphone::Update(double seconds) {
    State& state = TheState();
    // While the sound server hangs, microphones that aren't needed stay open, since closing them would block.
    const bool closes = !SoundServerHangs();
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
        if (closes && capture.recordings.empty()) capture.device->End();
    }
    std::erase_if(state.captures,
                  [&](const Capture& capture) { return closes && capture.recordings.empty(); });
}

void Microphone::SetDevices(std::vector<std::shared_ptr<MicrophoneDevice>> devices) {
    for (Capture& capture : TheState().captures) capture.device->End();
    TheState().captures.clear();
    TheState().given = std::move(devices);
}

std::shared_ptr<MicrophoneDevice> MicrophoneFromClip(Asset<AudioClip> clip) {
    return std::make_shared<ClipMicrophone>(std::move(clip));
}

}  // namespace engine
