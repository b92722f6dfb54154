#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "engine/base/Asset.h"

namespace engine {

/// Returns the header of a 16-bit WAV file: the 44 bytes before the samples.
std::string WavHeader(int channels, int rate, size_t frames);
/// Appends `samples` to the bytes of a 16-bit WAV file.
void AddWavSamples(std::string& bytes, std::span<const float> samples);

/// Uncompressed sound: samples from -1 to 1, with interleaved channels. A frame is one sample per channel.
class AudioClip {
public:
    /// Creates a silent clip. `frames` may be 0.
    AudioClip(std::string name, size_t frames, int channels, int rate)
        : name(std::move(name)),
          m_channels(channels),
          m_rate(rate),
          m_samples(frames * static_cast<size_t>(channels)) {}

    /// Reads a WAV file with integer samples of 8, 16, 24 or 32 bits, or with 32-bit floats. Throws an
    /// InvalidArgumentError for anything else.
    static Asset<AudioClip> FromWav(std::string_view bytes, std::string name = {});
    /// Returns the clip as a 16-bit WAV file.
    std::string ToWav() const;

    std::string name;

    int Channels() const { return m_channels; }
    int Rate() const { return m_rate; }
    size_t Frames() const { return m_samples.size() / static_cast<size_t>(m_channels); }
    /// Returns the length in seconds.
    double Length() const { return static_cast<double>(Frames()) / m_rate; }

    std::span<const float> Samples() const { return m_samples; }
    /// Write() and Read() begin at `frame`, and continue at the clip's beginning when they reach its end.
    void Write(size_t frame, std::span<const float> samples);
    void Read(size_t frame, std::span<float> samples) const;

    /// Returns a counter that increases with every Write().
    uint32_t Version() const { return m_version; }

private:
    int m_channels, m_rate;
    std::vector<float> m_samples;
    uint32_t m_version = 1;
};

}  // namespace engine
