#include "content/generators/sounds/Tones.h"

#include <cmath>

#include "engine/audio/AudioClip.h"
#include "engine/device/Files.h"

namespace content {

namespace {

void Add(std::vector<float>& samples, const Tone& tone) {
    double turns = 0;
    const auto count = static_cast<size_t>(tone.lasts * Rate),
               first = static_cast<size_t>(tone.begins * Rate);
    for (size_t i = 0; i < count && first + i < samples.size(); ++i) {
        const double part = static_cast<double>(i) / static_cast<double>(count);
        turns += (tone.from + (tone.to - tone.from) * part) / Rate;
        const double rise = part / tone.attack, fall = (1 - part) / (1 - tone.attack);
        const double loud = tone.loudness * (rise < 1 ? rise * rise : fall * fall);
        samples[first + i] +=
            static_cast<float>(loud * (std::sin(turns * TwoPi) + 0.25 * std::sin(2 * turns * TwoPi)));
    }
}

}  // namespace

std::vector<float> MixTones(double seconds, const std::vector<Tone>& tones) {
    std::vector<float> samples(static_cast<size_t>(seconds * Rate));
    for (const Tone& tone : tones) Add(samples, tone);
    return samples;
}

void WriteSound(const std::string& path, const std::vector<float>& samples, int rate) {
    engine::AudioClip clip(path, samples.size(), 1, rate);
    clip.Write(0, samples);
    engine::files::Write(path + ".wav", clip.ToWav());
}

}  // namespace content
