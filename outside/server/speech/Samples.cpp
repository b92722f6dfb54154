#include "outside/server/speech/Samples.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <numbers>
#include <numeric>
#include <stdexcept>

namespace outside::speech {

Samples Resample(std::span<const int16_t> samples, int from, int to) {
    if (from == to) return {samples.begin(), samples.end()};
    // Reduce the ratio of the two rates to `step` / `places`. Each new sample is then at one of `places`
    // possible positions between two old samples.
    const int shared = std::gcd(from, to), step = from / shared, places = to / shared;
    const double pass = 0.95 * std::min(1.0, static_cast<double>(to) / from);
    const int reach = static_cast<int>(std::ceil(12 / pass));
    // For each of the `places` possible positions of a new sample, the weights of the `2 * reach` old samples
    // around it.
    std::vector<float> weights(static_cast<size_t>(places * 2 * reach));
    for (int i = 0; i < places * 2 * reach; ++i) {
        const double away = i % (2 * reach) - reach + 1 - static_cast<double>(i / (2 * reach)) / places;
        const double angle = std::numbers::pi * away * pass;
        const double window = 0.5 + 0.5 * std::cos(std::numbers::pi * away / reach);
        weights[static_cast<size_t>(i)] =
            static_cast<float>(pass * window * (angle == 0 ? 1 : std::sin(angle) / angle));
    }
    const auto count = static_cast<int64_t>(samples.size());
    Samples result(static_cast<size_t>(count * places / step));
    for (size_t i = 0; i < result.size(); ++i) {
        const int64_t place = static_cast<int64_t>(i) * step, first = place / places - reach + 1;
        const float* weight = &weights[static_cast<size_t>(place % places * 2 * reach)];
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
    std::string wav;
    const auto add = [&](auto number) { wav.append(reinterpret_cast<const char*>(&number), sizeof number); };
    const auto size = static_cast<uint32_t>(samples.size_bytes());
    wav += "RIFF";
    add(size + 36);
    wav += "WAVEfmt ";
    add(uint32_t{16});
    // Format 1 (uncompressed), and then the number of channels.
    add(uint16_t{1});
    add(uint16_t{1});
    add(static_cast<uint32_t>(rate));
    add(static_cast<uint32_t>(rate * 2));
    add(uint16_t{2});
    add(uint16_t{16});
    wav += "data";
    add(size);
    return wav + ToBytes(samples);
}

Samples FromWav(std::string_view wav, int rate) {
    const auto number = [&](size_t place, auto kind) {
        if (place + sizeof kind > wav.size()) throw std::runtime_error("the WAV file is truncated");
        std::memcpy(&kind, wav.data() + place, sizeof kind);
        return kind;
    };
    size_t channels = 0;
    uint32_t from = 0;
    for (size_t place = 12; wav.starts_with("RIFF") && place + 8 <= wav.size();) {
        const std::string_view kind = wav.substr(place, 4);
        const size_t size = number(place + 4, uint32_t());
        place += 8;
        if (kind == "fmt " && number(place, uint16_t()) == 1 && number(place + 14, uint16_t()) == 16) {
            channels = number(place + 2, uint16_t());
            from = number(place + 4, uint32_t());
        } else if (kind == "data" && channels > 0 && from > 0) {
            const Samples all = FromBytes(wav.substr(place, size));
            Samples mixed(all.size() / channels);
            for (size_t i = 0; i < mixed.size(); ++i) {
                const auto frame = all.begin() + static_cast<std::ptrdiff_t>(i * channels);
                mixed[i] = static_cast<int16_t>(
                    std::accumulate(frame, frame + static_cast<std::ptrdiff_t>(channels), 0) /
                    static_cast<int>(channels));
            }
            return Resample(mixed, static_cast<int>(from), rate);
        }
        place += size + size % 2;
    }
    throw std::runtime_error("the file isn't a WAV file with 16-bit samples");
}

}  // namespace outside::speech
