#pragma once

#include <opus/opus.h>

#include <chrono>
#include <cstdint>
#include <filesystem>
#include <memory>
#include <string>
#include <vector>

namespace outside::rooms {

/// A sound that repeats for ever, as a sequence of Opus packets.
class SoundLoop {
public:
    static constexpr std::chrono::milliseconds PacketTime{20};
    /// Largest size of an Opus packet with a single frame, in bytes.
    static constexpr size_t LongestPacket = 1275;

    /// Loads a WAV file. Throws an exception if that fails.
    explicit SoundLoop(const std::filesystem::path& file);
    /// Creates silence.
    SoundLoop();

    /// Encodes the next part of the sound, with the length PacketTime. The result is valid until the next
    /// call.
    const std::string& NextPacket();
    /// Returns the loudness of the last packet, from 0 to 1.
    float Loudness() const { return m_loudness; }

private:
    static constexpr int Rate = 24000;
    static constexpr size_t PacketSamples = Rate / 50;

    explicit SoundLoop(std::vector<int16_t> samples);

    std::vector<int16_t> m_samples;
    /// Index of the sample with which the next packet begins.
    size_t m_position = 0;
    std::unique_ptr<OpusEncoder, void (*)(OpusEncoder*)> m_encoder;
    std::string m_packet;
    float m_loudness = 0;
};

}  // namespace outside::rooms
