#include "engine/audio/AudioClip.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "engine/base/Errors.h"

namespace engine {

void AudioClip::Write(size_t frame, std::span<const float> samples) {
    if (m_samples.empty()) return;
    size_t index = frame * static_cast<size_t>(m_channels) % m_samples.size();
    for (const float sample : samples) {
        m_samples[index] = sample;
        ++index;
        if (index == m_samples.size()) index = 0;
    }
    // The mixer plays a copy of the clip, and notices by this number that the copy is out of date.
    ++m_version;
}

/// Fills `samples` with the clip's sound, beginning at `frame`. After the clip's end, it continues at the
/// beginning.
void AudioClip::Read(size_t frame, std::span<float> samples) const {
    if (m_samples.empty()) {
        std::fill(samples.begin(), samples.end(), 0.0f);
        return;
    }
    size_t index = frame * static_cast<size_t>(m_channels) % m_samples.size();
    for (float& sample : samples) {
        sample = m_samples[index];
        ++index;
        if (index == m_samples.size()) index = 0;
    }
}

namespace {

[[noreturn]] void Refuse(const std::string& reason) {
    throw InvalidArgumentError("Can't read the WAV data: " + reason);
}

/// Returns the number that begins at `offset`. Throws an InvalidArgumentError if `bytes` ends before.
template <typename T>
T NumberAt(std::string_view bytes, size_t offset) {
    if (offset + sizeof(T) > bytes.size()) Refuse("it is truncated");
    T number;
    std::memcpy(&number, bytes.data() + offset, sizeof number);
    return number;
}

/// Format codes in the header of a WAV file. If the code is `ExtendedHeader`, the actual format code stands
/// further on in the header.
constexpr uint16_t IntegerSamples = 1, FloatSamples = 3, ExtendedHeader = 0xFFFE;

struct WavFormat {
    uint16_t code = 0, channels = 0, bits = 0;
    uint32_t rate = 0;
};

struct WavContent {
    WavFormat format;
    std::string_view data;
};

/// Limits a sample to the range from -1 to 1, and replaces NaN and infinity with 0: a single NaN would
/// silence the mixer for good.
float Sanitized(float sample) { return std::isfinite(sample) ? std::clamp(sample, -1.0f, 1.0f) : 0; }

/// Reads the sample that begins at `offset`, and converts it to the range from -1 to 1. Integers are
/// divided by the size of the lowest one, which is 32768 for 16 bits.
float SampleAt(std::string_view data, size_t offset, const WavFormat& format) {
    switch (format.bits) {
        case 8:
            // Integers of 8 bits are unsigned, with silence at 128. All larger ones are signed.
            return (static_cast<float>(static_cast<uint8_t>(data[offset])) - 128) / 128;
        case 16:
            return static_cast<float>(NumberAt<int16_t>(data, offset)) / 32768;
        case 24: {
            const int32_t high = static_cast<int8_t>(data[offset + 2]);
            const auto low = NumberAt<uint16_t>(data, offset);
            return static_cast<float>(high * 65536 + low) / 8388608;
        }
        default:
            if (format.code == FloatSamples) return Sanitized(NumberAt<float>(data, offset));
            return static_cast<float>(NumberAt<int32_t>(data, offset)) / 2147483648.0f;
    }
}

/// Reads the chunks of a WAV file, of which only the format and the samples matter.
WavContent ReadChunks(std::string_view bytes) {
    constexpr size_t FileHeaderSize = 12, ChunkHeaderSize = 8;
    WavContent content;
    // `chunk`: offset of the current chunk. `begin`: offset of its content.
    size_t chunk = FileHeaderSize;
    while (chunk + ChunkHeaderSize <= bytes.size()) {
        const std::string_view kind = bytes.substr(chunk, 4);
        const size_t size = NumberAt<uint32_t>(bytes, chunk + 4);
        const size_t begin = chunk + ChunkHeaderSize;
        if (kind == "fmt ") {
            // Each field has a fixed offset in this chunk.
            WavFormat& format = content.format;
            format = {.code = NumberAt<uint16_t>(bytes, begin),
                      .channels = NumberAt<uint16_t>(bytes, begin + 2),
                      .bits = NumberAt<uint16_t>(bytes, begin + 14),
                      .rate = NumberAt<uint32_t>(bytes, begin + 4)};
            if (format.code == ExtendedHeader) format.code = NumberAt<uint16_t>(bytes, begin + 24);
        } else if (kind == "data") {
            content.data = bytes.substr(begin, size);
        }

        // A chunk of odd size is followed by a padding byte.
        const size_t padding = size % 2;
        chunk += ChunkHeaderSize + size + padding;
    }
    return content;
}

bool IsSupported(const WavFormat& format) {
    constexpr uint16_t MostChannels = 8;
    constexpr uint32_t HighestRate = 768000;
    const bool isInteger =
        format.code == IntegerSamples && format.bits % 8 == 0 && format.bits >= 8 && format.bits <= 32;
    const bool isFloat = format.code == FloatSamples && format.bits == 32;
    const bool hasValidChannels = format.channels > 0 && format.channels <= MostChannels;
    const bool hasValidRate = format.rate > 0 && format.rate <= HighestRate;
    return (isInteger || isFloat) && hasValidChannels && hasValidRate;
}

/// Appends the number's bytes, as they are in memory.
template <typename T>
void AppendNumber(std::string& bytes, T number) {
    bytes.append(reinterpret_cast<const char*>(&number), sizeof number);
}

}  // namespace

Asset<AudioClip> AudioClip::FromWav(std::string_view bytes, std::string name) {
    const bool isWav = bytes.size() >= 12 && bytes.substr(0, 4) == "RIFF" && bytes.substr(8, 4) == "WAVE";
    if (!isWav) Refuse("it doesn't begin with a WAV header");
    const auto [format, data] = ReadChunks(bytes);
    if (!IsSupported(format)) Refuse("its sample format isn't supported");

    // Ignore an incomplete frame at the end.
    const size_t sampleSize = format.bits / 8u;
    const size_t frames = data.size() / sampleSize / format.channels;
    std::vector<float> samples(frames * format.channels);
    for (size_t i = 0; i < samples.size(); ++i) samples[i] = SampleAt(data, i * sampleSize, format);

    Asset<AudioClip> clip =
        Asset<AudioClip>::Make(std::move(name), frames, format.channels, static_cast<int>(format.rate));
    clip->Write(0, samples);
    return clip;
}

std::string WavHeader(int channels, int rate, size_t frames) {
    constexpr int SampleSize = 2;
    constexpr uint32_t FormatSize = 16, SizeOfAllBeforeSamples = 36;
    const auto dataSize = static_cast<uint32_t>(frames * static_cast<size_t>(channels) * SampleSize);

    std::string bytes;
    bytes += "RIFF";
    AppendNumber(bytes, dataSize + SizeOfAllBeforeSamples);

    bytes += "WAVEfmt ";
    AppendNumber(bytes, FormatSize);
    AppendNumber(bytes, IntegerSamples);
    AppendNumber(bytes, static_cast<uint16_t>(channels));
    AppendNumber(bytes, static_cast<uint32_t>(rate));
    AppendNumber(bytes, static_cast<uint32_t>(rate * channels * SampleSize));  // bytes per second
    AppendNumber(bytes, static_cast<uint16_t>(channels * SampleSize));         // bytes per frame
    AppendNumber(bytes, static_cast<uint16_t>(SampleSize * 8));                // bits per sample

    bytes += "data";
    AppendNumber(bytes, dataSize);
    return bytes;
}

void AddWavSamples(std::string& bytes, std::span<const float> samples) {
    for (const float sample : samples) {
        const float limited = std::clamp(sample, -1.0f, 1.0f);
        AppendNumber(bytes, static_cast<int16_t>(std::lround(limited * 32767)));
    }
}

std::string AudioClip::ToWav() const {
    std::string bytes = WavHeader(m_channels, m_rate, Frames());
    AddWavSamples(bytes, m_samples);
    return bytes;
}

}  // namespace engine
