#include "outside/server/speech/Samples.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <numbers>
#include <numeric>

namespace outside::speech {

Samples Resample(std::span<const int16_t> samples, int from, int to) {
    if (from == to) return {samples.begin(), samples.end()};
    // The ratio in lowest terms: so many places between two old samples can be asked for.
    const int shared = std::gcd(from, to), step = from / shared, places = to / shared;
    const double pass = 0.95 * std::min(1.0, static_cast<double>(to) / from);
    const int reach = static_cast<int>(std::ceil(12 / pass));
    // For each place the weights of the samples around it.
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
    // Plain numbers, one channel.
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

}  // namespace outside::speech
