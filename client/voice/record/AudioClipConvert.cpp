#include "client/voice/record/AudioClipConvert.h"

#include <algorithm>
#include <cstring>

#include "engine/base/Crypto.h"
#include "engine/base/Text.h"

namespace LOM::Moxel {

namespace {

template <typename T>
T NumberAt(std::string_view bytes, size_t place) {
    T number;
    std::memcpy(&number, bytes.data() + place, sizeof number);
    return number;
}

/// Converts 16-bit samples to floats by dividing them by `full`. Starts at the sample `first`, and takes only
/// every `step`th one.
std::vector<float> Samples(std::string_view pcm, float full, size_t first = 0, size_t step = 1) {
    std::vector<float> samples(pcm.size() / 2 / step);
    for (size_t i = 0; i < samples.size(); ++i)
        samples[i] = static_cast<float>(NumberAt<int16_t>(pcm, (first + i * step) * 2)) / full;
    return samples;
}

/// Returns the contents of the WAV file's "data" chunk, or a null view if there is none.
std::string_view FindData(std::string_view wav) {
    constexpr size_t FirstChunk = 12, ChunkHead = 8;
    for (size_t place = FirstChunk; place + ChunkHead <= wav.size();) {
        const size_t size = NumberAt<uint32_t>(wav, place + 4);
        // If the file was written as a stream, the chunk's size is 0 or too large. The data then goes up to
        // the end of the file.
        if (wav.substr(place, 4) == "data") return wav.substr(place + ChunkHead, size ? size : wav.npos);
        place += ChunkHead + size;
    }
    return {};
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
    bytes.reserve(count * 2);
    for (const float sample : clip.Samples().first(count)) {
        const auto value = static_cast<int16_t>(std::clamp(sample, -1.0f, 1.0f) * 32767);
        bytes += static_cast<char>(value);
        bytes += static_cast<char>(value >> 8);
    }
    return bytes;
}

AudioClipConvert::Clip AudioClipConvert::ToAudioClipPCM(std::string_view buffer, std::string name,
                                                        int channels, int frequency) {
    return ToAudioClip(Samples(buffer, 32767), std::move(name), channels, frequency);
}

AudioClipConvert::Clip AudioClipConvert::ToAudioClipPCMBase64(std::string_view base64, std::string name,
                                                              int channels, int frequency) {
    return ToAudioClipPCM(engine::FromBase64(base64), std::move(name), channels, frequency);
}

std::vector<AudioClipConvert::Clip> AudioClipConvert::ToAudioClipWAV(std::string_view buffer,
                                                                     const std::string& name) {
    constexpr size_t ChannelsAt = 22, RateAt = 24;
    constexpr float Full = 32768;
    const std::string_view data = FindData(buffer);
    std::vector<Clip> clips;
    if (data.data() == nullptr || buffer.size() < RateAt + sizeof(int32_t)) return clips;
    const auto rate = NumberAt<int32_t>(buffer, RateAt);
    if (rate <= 0) return clips;
    const size_t channels = buffer[ChannelsAt] == 2 ? 2 : 1;
    for (size_t i = 0; i < channels; ++i)
        clips.push_back(ToAudioClip(Samples(data, Full, i, channels), name + engine::ToText(i), 1, rate));
    return clips;
}

}  // namespace LOM::Moxel
