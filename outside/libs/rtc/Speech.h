#pragma once

#include <opus/opus.h>

#include <array>
#include <cstdint>
#include <memory>
#include <mutex>
#include <span>
#include <string_view>

/// What the user says into a room, on its way from the pumping thread to the studio's, and there into Opus
/// packets. Nothing here allocates.
class Speech {
public:
    Speech();

    void SetMuted(bool muted);
    /// What wasn't sent yet.
    void Forget();
    /// 48,000 samples a second. Dropped while muted.
    void Add(std::span<const int16_t> samples);
    /// The next packet, valid until the next call; empty while there isn't enough for one.
    std::string_view Next();

private:
    static constexpr int Rate = 48000;
    static constexpr size_t PacketSamples = Rate / 50;

    std::mutex m_mutex;
    bool m_muted = false;
    /// A ring that holds a fifth of a second. The oldest gives way.
    std::array<int16_t, 10 * PacketSamples> m_samples{};
    size_t m_written = 0, m_read = 0;

    std::unique_ptr<OpusEncoder, void (*)(OpusEncoder*)> m_encoder;
    std::array<unsigned char, 1275> m_packet{};
};
