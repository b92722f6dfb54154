#include "outside/server/speech/Samples.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <numbers>
#include <numeric>
#include <stdexcept>

namespace outside::speech {

namespace {

/// Returns the weights with which Resample() adds up old samples to a new one: a sinc function with a Hann
/// window. A new sample is at one of `phases` possible positions between two old samples. For each of them,
/// the list has the weights of the `2 * reach` old samples around it. `cutoff`: the highest frequency to
/// keep, as a fraction of the highest one that the old sample rate allows.
std::vector<float> ResamplingWeights(int phases, int reach, double cutoff) {
    std::vector<float> weights;
    weights.reserve(static_cast<size_t>(phases * 2 * reach));
    for (int phase = 0; phase < phases; ++phase) {
        for (int i = 0; i < 2 * reach; ++i) {
            // From the new sample to this old one, in old samples.
            const double distance = i - reach + 1 - static_cast<double>(phase) / phases;
            const double angle = std::numbers::pi * distance * cutoff;
            const double sinc = angle == 0 ? 1 : std::sin(angle) / angle;
            const double window = 0.5 + 0.5 * std::cos(std::numbers::pi * distance / reach);
            weights.push_back(static_cast<float>(cutoff * window * sinc));
        }
    }
    return weights;
}

/// Reads a number at a position in a WAV file.
template <class Number>
Number ReadNumber(std::string_view wav, size_t position) {
    Number number;
    if (position + sizeof number > wav.size()) throw std::runtime_error("the WAV file is truncated");
    std::memcpy(&number, wav.data() + position, sizeof number);
    return number;
}

/// Returns the mean of all channels. `samples` has a sample of each channel in turn.
Samples MixChannels(const Samples& samples, size_t channels) {
    Samples mixed(samples.size() / channels);
    for (size_t i = 0; i < mixed.size(); ++i) {
        const auto first = samples.begin() + static_cast<std::ptrdiff_t>(i * channels);
        const int sum = std::accumulate(first, first + static_cast<std::ptrdiff_t>(channels), 0);
        mixed[i] = static_cast<int16_t>(sum / static_cast<int>(channels));
    }
    return mixed;
}

}  // namespace

Samples Resample(std::span<const int16_t> samples, int from, int to) {
    if (from == to) return {samples.begin(), samples.end()};

    // Reduce the ratio of the two rates. Each new sample is then `step` / `phases` old samples after the last
    // one.
    const int divisor = std::gcd(from, to), step = from / divisor, phases = to / divisor;
    // Cut off the frequencies that the lower one of the two rates can't represent. Otherwise, they would be
    // heard as other frequencies. The filter isn't sharp, so it begins a little below, at 95 %.
    const double cutoff = 0.95 * std::min(1.0, static_cast<double>(to) / from);
    // Number of old samples on each side that count for a new one: those up to the twelfth zero of the sinc
    // function.
    const int reach = static_cast<int>(std::ceil(12 / cutoff));
    const std::vector<float> weights = ResamplingWeights(phases, reach, cutoff);

    const auto count = static_cast<int64_t>(samples.size());
    Samples result(static_cast<size_t>(count * phases / step));
    for (size_t i = 0; i < result.size(); ++i) {
        // Position of the new sample, in parts of an old one.
        const int64_t position = static_cast<int64_t>(i) * step;
        // Index of the first old sample that counts. It's negative near the start of the sound.
        const int64_t first = position / phases - reach + 1;
        // The weights for the new sample's position between two old ones (see ResamplingWeights()).
        const int64_t phase = position % phases;
        const float* weight = &weights[static_cast<size_t>(phase * 2 * reach)];

        // At both ends of the sound, leave out the samples that don't exist.
        float sum = 0;
        for (int64_t k = std::max<int64_t>(-first, 0); k < 2 * reach && first + k < count; ++k)
            sum += weight[k] * samples[static_cast<size_t>(first + k)];
        result[i] = static_cast<int16_t>(std::clamp(std::lround(sum), -32768l, 32767l));
    }
    return result;
}

std::string ToBytes(std::span<const int16_t> samples) {
    return {reinterpret_cast<const char*>(samples.data()), samples.size_bytes()};
}

Samples FromBytes(std::string_view bytes) {
    Samples samples(bytes.size() / sizeof(int16_t));
    std::memcpy(samples.data(), bytes.data(), samples.size() * sizeof(int16_t));
    return samples;
}

std::string ToWav(std::span<const int16_t> samples, int rate) {
    constexpr uint32_t FormatBytes = 16;
    constexpr uint16_t Uncompressed = 1, Channels = 1, SampleBytes = 2, SampleBits = 16;
    const auto size = static_cast<uint32_t>(samples.size_bytes());

    std::string wav;
    const auto add = [&](auto number) { wav.append(reinterpret_cast<const char*>(&number), sizeof number); };
    wav += "RIFF";
    // Size of the rest of the file. 36 bytes of the header are still to come.
    add(size + 36);
    wav += "WAVEfmt ";
    add(FormatBytes);
    add(Uncompressed);
    add(Channels);
    add(static_cast<uint32_t>(rate));
    add(static_cast<uint32_t>(rate * SampleBytes));
    add(SampleBytes);
    add(SampleBits);
    wav += "data";
    add(size);
    return wav + ToBytes(samples);
}

Samples FromWav(std::string_view wav, int rate) {
    // After 12 bytes, the file consists of chunks. Each has a name of 4 letters, the size of its content as 4
    // bytes, and the content. The chunk "fmt " describes the samples, which are in "data".
    constexpr size_t FileHeader = 12, ChunkHeader = 8;
    constexpr uint16_t Uncompressed = 1;
    // Positions of numbers in the content of "fmt ", which begins with the format.
    constexpr size_t ChannelsAt = 2, RateAt = 4, SampleBitsAt = 14;
    size_t channels = 0;
    uint32_t fileRate = 0;
    size_t position = FileHeader;
    while (wav.starts_with("RIFF") && position + ChunkHeader <= wav.size()) {
        const std::string_view name = wav.substr(position, 4);
        const size_t size = ReadNumber<uint32_t>(wav, position + 4);
        position += ChunkHeader;

        if (name == "fmt ") {
            const bool isSupported = ReadNumber<uint16_t>(wav, position) == Uncompressed &&
                                     ReadNumber<uint16_t>(wav, position + SampleBitsAt) == 16;
            if (isSupported) {
                channels = ReadNumber<uint16_t>(wav, position + ChannelsAt);
                fileRate = ReadNumber<uint32_t>(wav, position + RateAt);
            }
        } else if (name == "data" && channels > 0 && fileRate > 0) {
            const Samples samples = FromBytes(wav.substr(position, size));
            return Resample(MixChannels(samples, channels), static_cast<int>(fileRate), rate);
        }
        // Each chunk begins at an even position.
        position += size + size % 2;
    }
    throw std::runtime_error("the file isn't a WAV file with 16-bit samples");
}

}  // namespace outside::speech
