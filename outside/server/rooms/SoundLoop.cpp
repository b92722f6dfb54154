#include "outside/server/rooms/SoundLoop.h"

#include <algorithm>
#include <cmath>

#include "outside/server/File.h"
#include "outside/server/speech/Samples.h"

namespace outside::rooms {

namespace {

constexpr int BitsPerSecond = 48000;

}  // namespace

SoundLoop::SoundLoop() : SoundLoop(std::vector<int16_t>()) {}

SoundLoop::SoundLoop(const std::filesystem::path& file) : SoundLoop(speech::FromWav(ReadFile(file), Rate)) {}

SoundLoop::SoundLoop(std::vector<int16_t> samples)
    : m_samples(std::move(samples)),
      m_encoder(opus_encoder_create(Rate, /*channels=*/1, OPUS_APPLICATION_AUDIO, /*error=*/nullptr),
                opus_encoder_destroy) {
    opus_encoder_ctl(m_encoder.get(), OPUS_SET_BITRATE(BitsPerSecond));
    // Without a sound, repeat one packet of silence.
    if (m_samples.empty()) m_samples.resize(PacketSamples);
}

const std::string& SoundLoop::NextPacket() {
    int16_t piece[PacketSamples];
    double squares = 0;
    for (int16_t& sample : piece) {
        sample = m_samples[m_position];
        m_position = (m_position + 1) % m_samples.size();
        squares += static_cast<double>(sample) * sample;
    }
    // The loudness is the root mean square of the samples. 32768 is the largest value of a sample.
    m_loudness = static_cast<float>(std::sqrt(squares / PacketSamples) / 32768);

    m_packet.resize(LongestPacket);
    const int size =
        opus_encode(m_encoder.get(), piece, PacketSamples, reinterpret_cast<unsigned char*>(m_packet.data()),
                    static_cast<opus_int32>(m_packet.size()));
    // If the encoder fails, `size` is negative, and the packet stays empty.
    m_packet.resize(static_cast<size_t>(std::max(size, 0)));
    return m_packet;
}

}  // namespace outside::rooms
