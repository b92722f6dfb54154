#pragma once

#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "engine/audio/AudioClip.h"

namespace engine {

/// Where a microphone's sound comes from: hardware, a file or a test. Delivers a single channel.
class MicrophoneDevice {
public:
    virtual ~MicrophoneDevice() = default;

    virtual std::string Name() const = 0;
    /// LowestRate() and HighestRate() return the supported samples per second, or 0 if any rate will do.
    virtual int LowestRate() const { return 0; }
    virtual int HighestRate() const { return 0; }
    /// Starts recording. Returns false if the microphone can't be opened. May be called again after End().
    virtual bool Begin(int rate) = 0;
    virtual void End() = 0;
    /// Appends the samples that were recorded since the last call. `seconds`: time since that call.
    virtual void Read(double seconds, std::vector<float>& samples) = 0;
    /// Returns false once the microphone is unplugged. Always returns true for the system's microphones,
    /// which just deliver no more samples when they are unplugged.
    virtual bool IsConnected() const { return true; }
};

/// One recording from a microphone, with a clip of its own that fills while the recording runs.
class Recording {
public:
    Recording(std::string device, bool loop, size_t frames, int rate);

    const Asset<AudioClip>& Clip() const { return m_clip; }
    /// Returns whether the recording is still running. It ends with End(), when a clip that doesn't loop is
    /// full, or when MicrophoneDevice::IsConnected() returns false.
    bool Running() const { return m_running; }
    /// Returns the frame at which the next sample will be written. This is the clip's length when a clip that
    /// doesn't loop is full.
    size_t Position() const { return m_position; }
    /// Stops recording. The clip keeps what has been recorded.
    void End() { m_running = false; }

private:
    friend class Microphone;

    void Append(const std::vector<float>& samples, int rate);
    void Resample(const std::vector<float>& samples, int rate);

    std::string m_device;
    Asset<AudioClip> m_clip;
    std::vector<float> m_converted;
    size_t m_position = 0;
    /// Position of the clip's next sample between the microphone's last sample, which is `m_last`, and its
    /// next one: from 0 to 1, or more if it lies beyond the next one.
    double m_phase = 0;
    float m_last = 0;
    bool m_loop, m_running = true;
};

/// Lists the system's microphones and records from them. Several recordings from the same microphone can run
/// at once, each with its own rate and length.
class Microphone {
public:
    /// Returns the names of all microphones. The list may be empty, and may change while the client runs.
    static std::vector<std::string> Devices();
    struct Rates {
        int lowest = 0, highest = 0;
    };
    static Rates RatesOf(const std::string& device);
    /// Starts to record into a new clip of `seconds`. When the clip is full, the recording ends, or starts
    /// over at the clip's beginning if `loop` is true. If `device` is empty, the first microphone is used.
    /// Returns null if the microphone doesn't exist or can't be opened.
    static std::shared_ptr<Recording> Open(const std::string& device, bool loop, int seconds, int rate);

    /// Passes new samples on to the recordings. Call this once a frame.
    static void Update(double seconds);

    /// Replaces the system's microphones. For tests, and for Settings::microphone, which names a file to use
    /// as input.
    static void SetDevices(std::vector<std::shared_ptr<MicrophoneDevice>> devices);
};

/// Returns a microphone whose input is the first channel of `clip`, repeated endlessly.
std::shared_ptr<MicrophoneDevice> MicrophoneFromClip(Asset<AudioClip> clip);

}  // namespace engine
