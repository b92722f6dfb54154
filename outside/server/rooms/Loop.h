#pragma once

#include <opus/opus.h>

#include <chrono>
#include <cstdint>
#include <filesystem>
#include <memory>
#include <string>
#include <vector>

namespace outside::rooms {

/// A sound that goes on for ever, cut into Opus packets.
class Loop {
public:
    static constexpr std::chrono::milliseconds PacketTime{20};
    /// Bytes; the most that the format allows for one piece of sound.
    static constexpr size_t LongestPacket = 1275;

    /// A WAV file. Throws for anything else.
    explicit Loop(const std::filesystem::path& file);
    /// Silence.
    Loop();

    const std::string& Next();
    /// Of the last packet, from 0 to 1.
    float Loudness() const { return m_loudness; }

private:
    static constexpr int Rate = 24000;
    static constexpr size_t PacketSamples = Rate / 50;

    explicit Loop(std::vector<int16_t> samples);

    std::vector<int16_t> m_samples;
    size_t m_place = 0;
    std::unique_ptr<OpusEncoder, void (*)(OpusEncoder*)> m_encoder;
    std::string m_packet;
    float m_loudness = 0;
};

}  // namespace outside::rooms
