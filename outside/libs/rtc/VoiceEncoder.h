#pragma once

#include <opus/opus.h>

#include <array>
#include <cstdint>
#include <memory>
#include <mutex>
#include <span>
#include <string_view>

/// Encodes what the user says in a voice room. The samples come from the thread that calls frame_update(),
/// and leave as Opus packets on the audio thread. Adding and encoding samples allocates no memory.
class VoiceEncoder {
public:
    VoiceEncoder();

    void SetMuted(bool muted);
    /// Drops all samples that haven't been encoded yet.
    void DropSamples();
    /// Adds samples, at 48,000 per second. Drops them while the microphone is muted.
    void Add(std::span<const int16_t> samples);
    /// Returns the next packet, which is valid until the next call. Returns an empty one if there aren't
    /// enough samples.
    std::string_view NextPacket();

private:
    static constexpr int SampleRate = 48000;
    static constexpr size_t PacketSamples = SampleRate / 50;

    std::mutex m_mutex;
    bool m_muted = false;
    /// Ring buffer for 0.2 seconds. New samples overwrite the oldest ones.
    std::array<int16_t, 10 * PacketSamples> m_samples{};
    /// Numbers of samples that were written and read since the beginning.
    size_t m_writtenCount = 0, m_readCount = 0;

    std::unique_ptr<OpusEncoder, void (*)(OpusEncoder*)> m_encoder;
    std::array<unsigned char, 1275> m_packet{};
};
