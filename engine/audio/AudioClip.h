#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "engine/base/Asset.h"

namespace engine {

/// The 44 bytes before the samples of a WAV file with 16 bits.
std::string WavHead(int channels, int rate, size_t frames);
/// Adds them as such a file has them.
void AddWavSamples(std::string& bytes, std::span<const float> samples);

/// Sound as numbers from -1 to 1, the channels of each moment side by side. A moment is called a frame here.
class AudioClip {
public:
    /// Silent at first. 0 frames are legal.
    AudioClip(std::string name, size_t frames, int channels, int rate)
        : name(std::move(name)),
          m_channels(channels),
          m_rate(rate),
          m_samples(frames * static_cast<size_t>(channels)) {}

    /// From a WAV file's bytes: whole numbers of 8, 16, 24 or 32 bits, or floats. Throws an
    /// InvalidArgumentError.
    static Asset<AudioClip> FromWav(std::string_view bytes, std::string name = {});
    /// As a WAV file with 16 bits.
    std::string ToWav() const;

    std::string name;

    int Channels() const { return m_channels; }
    int Rate() const { return m_rate; }
    size_t Frames() const { return m_samples.size() / static_cast<size_t>(m_channels); }
    /// Seconds.
    double Length() const { return static_cast<double>(Frames()) / m_rate; }

    std::span<const float> Samples() const { return m_samples; }
    /// Both wrap around the clip's end.
    void Write(size_t frame, std::span<const float> samples);
    void Read(size_t frame, std::span<float> samples) const;

    /// Counts up with every write.
    uint32_t Version() const { return m_version; }

private:
    int m_channels, m_rate;
    std::vector<float> m_samples;
    uint32_t m_version = 1;
};

}  // namespace engine
