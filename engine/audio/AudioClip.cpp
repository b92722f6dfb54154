#include "engine/audio/AudioClip.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "engine/base/Errors.h"

namespace engine {

void AudioClip::Write(size_t frame, std::span<const float> samples) {
    if (m_samples.empty()) return;
    size_t place = frame * static_cast<size_t>(m_channels) % m_samples.size();
    for (const float sample : samples) {
        m_samples[place] = sample;
        if (++place == m_samples.size()) place = 0;
    }
    ++m_version;
}

void AudioClip::Read(size_t frame, std::span<float> samples) const {
    if (m_samples.empty()) {
        std::fill(samples.begin(), samples.end(), 0.0f);
        return;
    }
    size_t place = frame * static_cast<size_t>(m_channels) % m_samples.size();
    for (float& sample : samples) {
        sample = m_samples[place];
        if (++place == m_samples.size()) place = 0;
    }
}

namespace {

[[noreturn]] void Refuse(const std::string& reason) {
    throw InvalidArgumentError("Can't read the WAV data: " + reason);
}

template <typename T>
T NumberAt(std::string_view bytes, size_t place) {
    if (place + sizeof(T) > bytes.size()) Refuse("it is truncated");
    T number;
    std::memcpy(&number, bytes.data() + place, sizeof number);
    return number;
}

struct WavFormat {
    uint16_t kind = 0, channels = 0, bits = 0;
    uint32_t rate = 0;
};

/// Limits a sample to the range from -1 to 1, and replaces NaN and infinity with 0: a single NaN would
/// silence the mixer for good.
float Sanitized(float sample) { return std::isfinite(sample) ? std::clamp(sample, -1.0f, 1.0f) : 0; }

float SampleAt(std::string_view data, size_t place, const WavFormat& format) {
    switch (format.bits) {
        case 8:
            return (static_cast<float>(static_cast<uint8_t>(data[place])) - 128) / 128;
        case 16:
            return static_cast<float>(NumberAt<int16_t>(data, place)) / 32768;
        case 24: {
            const int32_t high = static_cast<int8_t>(data[place + 2]);
            return static_cast<float>(high * 65536 + NumberAt<uint16_t>(data, place)) / 8388608;
        }
        default:
            return format.kind == 3 ? Sanitized(NumberAt<float>(data, place))
                                    : static_cast<float>(NumberAt<int32_t>(data, place)) / 2147483648.0f;
    }
}

}  // namespace

Asset<AudioClip> AudioClip::FromWav(std::string_view bytes, std::string name) {
    if (bytes.size() < 12 || bytes.substr(0, 4) != "RIFF" || bytes.substr(8, 4) != "WAVE")
        Refuse("it doesn't begin with a WAV header");
    WavFormat format;
    std::string_view data;
    for (size_t place = 12; place + 8 <= bytes.size();) {
        const std::string_view kind = bytes.substr(place, 4);
        const size_t size = NumberAt<uint32_t>(bytes, place + 4);
        if (kind == "fmt ") {
            format = {NumberAt<uint16_t>(bytes, place + 8), NumberAt<uint16_t>(bytes, place + 10),
                      NumberAt<uint16_t>(bytes, place + 22), NumberAt<uint32_t>(bytes, place + 12)};
            // 0xFFFE means that the header is an extended one, which has the actual format code further on.
            if (format.kind == 0xFFFE) format.kind = NumberAt<uint16_t>(bytes, place + 32);
        } else if (kind == "data") {
            data = bytes.substr(place + 8, size);
        }
        place += 8 + size + size % 2;
    }
    const bool known = (format.kind == 1 && format.bits % 8 == 0 && format.bits >= 8 && format.bits <= 32) ||
                       (format.kind == 3 && format.bits == 32);
    constexpr uint32_t HighestRate = 768000;
    if (!known || format.channels == 0 || format.channels > 8 || format.rate == 0 ||
        format.rate > HighestRate)
        Refuse("its sample format isn't supported");
    const size_t width = format.bits / 8u, count = data.size() / width / format.channels * format.channels;
    std::vector<float> samples(count);
    for (size_t i = 0; i < count; ++i) samples[i] = SampleAt(data, i * width, format);
    Asset<AudioClip> clip = Asset<AudioClip>::Make(std::move(name), count / format.channels, format.channels,
                                                   static_cast<int>(format.rate));
    clip->Write(0, samples);
    return clip;
}

std::string WavHeader(int channels, int rate, size_t frames) {
    std::string bytes;
    const auto add = [&](auto number) {
        bytes.append(reinterpret_cast<const char*>(&number), sizeof number);
    };
    const auto size = static_cast<uint32_t>(frames * static_cast<size_t>(channels) * 2);
    bytes += "RIFF";
    add(size + 36);
    bytes += "WAVEfmt ";
    add(uint32_t{16});
    add(uint16_t{1});
    add(static_cast<uint16_t>(channels));
    add(static_cast<uint32_t>(rate));
    add(static_cast<uint32_t>(rate * channels * 2));
    add(static_cast<uint16_t>(channels * 2));
    add(uint16_t{16});
    bytes += "data";
    add(size);
    return bytes;
}

void AddWavSamples(std::string& bytes, std::span<const float> samples) {
    for (const float sample : samples) {
        const auto number = static_cast<int16_t>(std::lround(std::clamp(sample, -1.0f, 1.0f) * 32767));
        bytes.append(reinterpret_cast<const char*>(&number), sizeof number);
    }
}

std::string AudioClip::ToWav() const {
    std::string bytes = WavHeader(m_channels, m_rate, Frames());
    AddWavSamples(bytes, m_samples);
    return bytes;
}

}  // namespace engine
