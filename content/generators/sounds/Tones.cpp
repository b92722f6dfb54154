#include "content/generators/sounds/Tones.h"

#include <cmath>

#include "engine/audio/AudioClip.h"
#include "engine/device/Files.h"

namespace content {

namespace {

void AddTone(std::vector<float>& samples, const Tone& tone) {
    const auto count = static_cast<size_t>(tone.duration * Rate);
    const auto first = static_cast<size_t>(tone.start * Rate);
    double periods = 0;  // since the tone's beginning
    for (size_t i = 0; i < count && first + i < samples.size(); ++i) {
        const double progress = static_cast<double>(i) / static_cast<double>(count);  // from 0 to 1
        periods += (tone.from + (tone.to - tone.from) * progress) / Rate;

        // The tone gets louder until the share `attack` of its length, and then fades out.
        const double rise = progress / tone.attack, fall = (1 - progress) / (1 - tone.attack);
        const double volume = tone.loudness * (rise < 1 ? rise * rise : fall * fall);
        // The tone, and a fainter one an octave higher.
        samples[first + i] +=
            static_cast<float>(volume * (std::sin(periods * TwoPi) + 0.25 * std::sin(2 * periods * TwoPi)));
    }
}

}  // namespace

std::vector<float> MixTones(double seconds, const std::vector<Tone>& tones) {
    std::vector<float> samples(static_cast<size_t>(seconds * Rate));
    for (const Tone& tone : tones) AddTone(samples, tone);
    return samples;
}

// Writes a mono WAV file. `path` is its path without the suffix ".wav".
void WriteSound(const std::string& path, const std::vector<float>& samples, int rate) {
    constexpr int Channels = 1;
    engine::AudioClip clip(path, samples.size(), Channels, rate);
    clip.Write(/*frame=*/0, samples);
    engine::files::Write(path + ".wav", clip.ToWav());
}

}  // namespace content
