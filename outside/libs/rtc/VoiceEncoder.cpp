#include "outside/libs/rtc/VoiceEncoder.h"

#include <algorithm>

namespace {
constexpr int BitsPerSecond = 32000;
}

VoiceEncoder::VoiceEncoder()
    : m_encoder(opus_encoder_create(SampleRate, /*channels=*/1, OPUS_APPLICATION_VOIP, /*error=*/nullptr),
                opus_encoder_destroy) {
    opus_encoder_ctl(m_encoder.get(), OPUS_SET_BITRATE(BitsPerSecond));
    // From 0 to 10. Higher values sound better, but take more computing time.
    constexpr int Complexity = 5;
    opus_encoder_ctl(m_encoder.get(), OPUS_SET_COMPLEXITY(Complexity));
}

void VoiceEncoder::SetMuted(bool muted) {
    std::lock_guard lock(m_mutex);
    m_muted = muted;
    // Drop the samples that haven't been sent yet.
    if (muted) m_readCount = m_writtenCount;
}

void VoiceEncoder::DropSamples() {
    std::lock_guard lock(m_mutex);
    m_readCount = m_writtenCount;
}

void VoiceEncoder::Add(std::span<const int16_t> samples) {
    std::lock_guard lock(m_mutex);
    if (m_muted) return;
    for (const int16_t sample : samples) {
        m_samples[m_writtenCount % m_samples.size()] = sample;
        ++m_writtenCount;
    }
    // Skip the samples that were overwritten before they were read.
    const bool hasOverwritten = m_writtenCount - m_readCount > m_samples.size();
    if (hasOverwritten) m_readCount = m_writtenCount - m_samples.size();
}

std::string_view VoiceEncoder::NextPacket() {
    // Copy the samples, so that Add() doesn't have to wait while they're encoded.
    std::array<int16_t, PacketSamples> samples;
    {
        std::lock_guard lock(m_mutex);
        if (m_writtenCount - m_readCount < PacketSamples) return {};
        for (int16_t& sample : samples) {
            sample = m_samples[m_readCount % m_samples.size()];
            ++m_readCount;
        }
    }

    // The size is negative if the encoder has failed.
    const int size =
        opus_encode(m_encoder.get(), samples.data(), PacketSamples, m_packet.data(), m_packet.size());
    return {reinterpret_cast<const char*>(m_packet.data()), static_cast<size_t>(std::max(size, 0))};
}
