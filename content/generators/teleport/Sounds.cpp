#include "content/generators/teleport/Sounds.h"

#include <cmath>

#include "content/generators/sounds/Tones.h"

namespace content {

namespace {

struct Sound {
    const char* name;
    double seconds;
    std::vector<Tone> tones;
    /// Loudness of an additional noise, like air that rushes past; 0 for none.
    double noiseLoudness = 0;
};

/// The numbers of a tone are: pitch at its beginning and at its end, start, length, loudness, attack.
const Sound Sounds[] = {
    {"Teleport", 0.45, {{220, 520, 0, 0.4, 0.16, 0.35}}, 0.10},
    {"PointerStart", 0.22, {{392, 587, 0, 0.2, 0.14}}},
    {"PointerStop", 0.22, {{523, 349, 0, 0.2, 0.12}}},
    {"GoodHighlight", 0.24, {{659, 659, 0, 0.12, 0.12}, {988, 988, 0.07, 0.16, 0.12}}},
    {"BadHighlight", 0.20, {{247, 220, 0, 0.18, 0.14}}},
};

/// Adds muffled noise, which is loudest in the middle of the sound.
void AddNoise(std::vector<float>& samples, double loudness) {
    uint32_t random = 1;
    double muffled = 0;
    for (size_t i = 0; i < samples.size(); ++i) {
        // Follow random numbers from -1 to 1 slowly, which removes the high frequencies.
        random = random * 1664525 + 1013904223;
        muffled += 0.12 * (static_cast<double>(random) / 2147483648.0 - 1 - muffled);

        // How much of the sound is over, from 0 to 1.
        const double progress = static_cast<double>(i) / static_cast<double>(samples.size());
        samples[i] += static_cast<float>(loudness * 3 * muffled * std::sin(progress * TwoPi / 2));
    }
}

/// Returns a hum of one second that can be played in a loop: all its tones have whole periods in that time.
std::vector<float> Hum() {
    std::vector<float> samples(Rate);
    for (size_t i = 0; i < samples.size(); ++i) {
        const double time = static_cast<double>(i) / Rate;
        const double volume = 0.8 + 0.2 * std::sin(2 * time * TwoPi);
        samples[i] = static_cast<float>(0.05 * volume *
                                        (std::sin(147 * time * TwoPi) + 0.5 * std::sin(220 * time * TwoPi)));
    }
    return samples;
}

}  // namespace

void WriteTeleportSounds(const std::string& assets) {
    const std::string folder = assets + "/Sounds/Teleport/";
    for (const Sound& sound : Sounds) {
        std::vector<float> samples = MixTones(sound.seconds, sound.tones);
        if (sound.noiseLoudness > 0) AddNoise(samples, sound.noiseLoudness);
        WriteSound(folder + sound.name, samples);
    }
    WriteSound(folder + "PointerLoop", Hum());
}

}  // namespace content
