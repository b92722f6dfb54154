#pragma once

#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "engine/audio/AudioClip.h"

namespace engine {

/// A microphone as hardware, a file or a test gives it: one stream of single samples.
class MicrophoneDevice {
public:
    virtual ~MicrophoneDevice() = default;

    virtual std::string Name() const = 0;
    /// Samples a second; 0 and 0 for any.
    virtual int LowestRate() const { return 0; }
    virtual int HighestRate() const { return 0; }
    /// False when it refuses. Called again after End.
    virtual bool Begin(int rate) = 0;
    virtual void End() = 0;
    /// Adds what has come in since the last call; `seconds` have passed.
    virtual void Read(double seconds, std::vector<float>& samples) = 0;
    /// False once it is unplugged.
    virtual bool Present() const { return true; }
};

/// One opening of a microphone, with a clip of its own that fills while it records.
class Recording {
public:
    Recording(std::string device, bool loop, size_t frames, int rate);

    const Asset<AudioClip>& Clip() const { return m_clip; }
    /// False after End(), at the end of a clip that doesn't loop, and without its microphone.
    bool Running() const { return m_running; }
    /// Where the next sample goes, in frames; the clip's length at the end of one that doesn't loop.
    size_t Position() const { return m_position; }
    /// The clip keeps what it has.
    void End() { m_running = false; }

private:
    friend class Microphone;

    void Take(const std::vector<float>& samples, int rate);

    std::string m_device;
    Asset<AudioClip> m_clip;
    std::vector<float> m_converted;
    size_t m_position = 0;
    double m_phase = 0;
    float m_last = 0;
    bool m_loop, m_running = true;
};

/// The device's microphones. Several openings of one may run side by side, each with its own rate and length.
class Microphone {
public:
    /// May be empty, and change while the client runs.
    static std::vector<std::string> Devices();
    struct Rates {
        int lowest = 0, highest = 0;
    };
    static Rates RatesOf(const std::string& device);
    /// The first one for an empty name. None when there is no such device or it refuses.
    static std::shared_ptr<Recording> Open(const std::string& device, bool loop, int seconds, int rate);

    /// Once a frame.
    static void Step(double seconds);

    /// In place of the system's; for tests, and for the setting that feeds one from a file.
    static void SetDevices(std::vector<std::shared_ptr<MicrophoneDevice>> devices);
};

/// Says what a WAV file says, over and over.
std::shared_ptr<MicrophoneDevice> MicrophoneFromClip(Asset<AudioClip> clip);

}  // namespace engine
