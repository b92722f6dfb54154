#include "client/voice/record/AudioClipConvert.h"

#include <algorithm>
#include <cstring>
#include <optional>

#include "engine/base/Crypto.h"
#include "engine/base/Text.h"

namespace LOM::Moxel {

namespace {

/// Returns the number that begins at `offset`. Callers must check that `bytes` is long enough.
template <typename T>
T NumberAt(std::string_view bytes, size_t offset) {
    T number;
    std::memcpy(&number, bytes.data() + offset, sizeof number);
    return number;
}

/// Converts 16-bit samples to floats by dividing them by `fullScale`. If the sound has several channels,
/// returns only the samples of one: number `channel`, counted from 0.
std::vector<float> Samples(std::string_view pcm, float fullScale, size_t channel = 0, size_t channels = 1) {
    constexpr size_t SampleSize = sizeof(int16_t);
    std::vector<float> samples(pcm.size() / SampleSize / channels);
    for (size_t i = 0; i < samples.size(); ++i) {
        const size_t offset = (channel + i * channels) * SampleSize;
        samples[i] = static_cast<float>(NumberAt<int16_t>(pcm, offset)) / fullScale;
    }
    return samples;
}

/// Returns the contents of the WAV file's "data" chunk, or null if there is none.
std::optional<std::string_view> FindData(std::string_view wav) {
    // A chunk begins with its name and its size, with four bytes each.
    constexpr size_t FirstChunk = 12, NameSize = 4, ChunkHead = 8;
    size_t chunk = FirstChunk;
    while (chunk + ChunkHead <= wav.size()) {
        const size_t size = NumberAt<uint32_t>(wav, chunk + NameSize);
        const bool isData = wav.substr(chunk, NameSize) == "data";
        // If the file was written as a stream, the chunk's size is 0 or too large. The data then goes up to
        // the end of the file.
        if (isData) return wav.substr(chunk + ChunkHead, size == 0 ? wav.npos : size);
        chunk += ChunkHead + size;
    }
    return std::nullopt;
}

}  // namespace

AudioClipConvert::Clip AudioClipConvert::ToAudioClip(std::span<const float> samples, std::string name,
                                                     int channels, int frequency) {
    Clip clip =
        Clip::Make(std::move(name), samples.size() / static_cast<size_t>(channels), channels, frequency);
    clip->Write(0, samples);
    return clip;
}

std::string AudioClipConvert::ToBytesPCM(const engine::AudioClip& clip, size_t frames) {
    const size_t count = std::min(frames, clip.Frames()) * static_cast<size_t>(clip.Channels());
    std::string bytes;
    bytes.reserve(count * sizeof(int16_t));
    for (const float sample : clip.Samples().first(count)) {
        const auto value = static_cast<int16_t>(std::clamp(sample, -1.0f, 1.0f) * 32767);
        // The low byte comes first.
        bytes += static_cast<char>(value);
        bytes += static_cast<char>(value >> 8);
    }
    return bytes;
}

AudioClipConvert::Clip AudioClipConvert::ToAudioClipPCM(std::string_view buffer, std::string name,
                                                        int channels, int frequency) {
    constexpr float FullScale = 32767;
    return ToAudioClip(Samples(buffer, FullScale), std::move(name), channels, frequency);
}

AudioClipConvert::Clip AudioClipConvert::ToAudioClipPCMBase64(std::string_view base64, std::string name,
                                                              int channels, int frequency) {
    return ToAudioClipPCM(engine::FromBase64(base64), std::move(name), channels, frequency);
}

std::vector<AudioClipConvert::Clip> AudioClipConvert::ToAudioClipWAV(std::string_view buffer,
                                                                     const std::string& name) {
    // Offsets of the number of channels and of the sample rate in the file.
    constexpr size_t ChannelsAt = 22, RateAt = 24;
    constexpr float FullScale = 32768;
    const std::optional<std::string_view> data = FindData(buffer);
    if (!data || buffer.size() < RateAt + sizeof(int32_t)) return {};
    const auto rate = NumberAt<int32_t>(buffer, RateAt);
    if (rate <= 0) return {};

    std::vector<Clip> clips;
    const size_t channels = buffer[ChannelsAt] == 2 ? 2 : 1;
    for (size_t channel = 0; channel < channels; ++channel) {
        const std::vector<float> samples = Samples(*data, FullScale, channel, channels);
        clips.push_back(ToAudioClip(samples, name + engine::ToText(channel), /*channels=*/1, rate));
    }
    return clips;
}

}  // namespace LOM::Moxel
