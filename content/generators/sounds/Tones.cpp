#include "content/generators/sounds/Tones.h"

#include <cmath>

#include "engine/audio/AudioClip.h"
#include "engine/device/Files.h"

namespace content {

namespace {

void Add(std::vector<float>& samples, const Tone& tone) {
    const auto count = static_cast<size_t>(tone.lasts * Rate);
    const auto first = static_cast<size_t>(tone.begins * Rate);
    double periods = 0;  // since the tone's beginning
    for (size_t i = 0; i < count && first + i < samples.size(); ++i) {
        const double share = static_cast<double>(i) / static_cast<double>(count);
        periods += (tone.from + (tone.to - tone.from) * share) / Rate;

        const double rise = share / tone.attack, fall = (1 - share) / (1 - tone.attack);
        const double volume = tone.loudness * (rise < 1 ? rise * rise : fall * fall);
        samples[first + i] +=
            static_cast<float>(volume * (std::sin(periods * TwoPi) + 0.25 * std::sin(2 * periods * TwoPi)));
    }
}

}  // namespace

std::vector<float> MixTones(double seconds, const std::vector<Tone>& tones) {
    std::vector<float> samples(static_cast<size_t>(seconds * Rate));
    for (const Tone& tone : tones) Add(samples, tone);
    return samples;
}

void WriteSound(const std::string& path, const std::vector<float>& samples, int rate) {
    constexpr int Channels = 1;
    engine::AudioClip clip(path, samples.size(), Channels, rate);
    clip.Write(/*frame=*/0, samples);
    engine::files::Write(path + ".wav", clip.ToWav());
}

}  // namespace content
