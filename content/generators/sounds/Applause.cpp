#include "content/generators/sounds/Applause.h"

#include <algorithm>
#include <cmath>
#include <cstdint>

#include "content/generators/sounds/Tones.h"

namespace content {

namespace {

/// Builds one of the theatre's sounds: the clapping of one or more people, or the gong.
class TheatreSound {
public:
    explicit TheatreSound(double seconds) : m_samples(static_cast<size_t>(seconds * Rate)) {}

    /// Returns a random number from 0 to 1.
    double Random() {
        m_random = m_random * 1664525 + 1013904223;
        return static_cast<double>(m_random) / 4294967296.0;
    }

    /// Adds one clap. `pitch`: the frequency in hertz at which the air between the palms rings for a moment.
    void AddClap(double start, double pitch, double loudness) {
        // The ringing air is a resonator: each sample follows from the two before it. `remainingShare`: how
        // much of the ringing is left after each sample.
        const double remainingShare = std::exp(-1 / (0.0022 * Rate));
        const double feedback = 2 * std::cos(pitch * TwoPi / Rate) * remainingShare;
        double last = 0, beforeLast = 0;

        const auto first = static_cast<size_t>(start * Rate);
        constexpr size_t Length = Rate / 16;
        for (size_t i = 0; i < Length && first + i < m_samples.size(); ++i) {
            // A very short noise, and what rings after it.
            const double time = static_cast<double>(i) / Rate;
            const double burst = (2 * Random() - 1) * std::exp(-time / 0.0035);
            const double ring = burst + feedback * last - remainingShare * remainingShare * beforeLast;
            beforeLast = last;
            last = ring;
            m_samples[first + i] += loudness * (ring + 1.5 * burst);
        }
    }

    /// Adds a person who claps from `start` to `end`, in seconds. Each person has a different pace and pitch.
    void AddPerson(double start, double end, double loudness) {
        const double pitch = 900 + 900 * Random(), pace = 0.21 + 0.08 * Random();
        for (double time = start; time < end; time += pace * (0.94 + 0.12 * Random()))
            AddClap(time, pitch * (0.96 + 0.08 * Random()), loudness * (0.75 + 0.25 * Random()));
    }

    void AddGong(double loudness) {
        // `pitch` is in hertz, `duration` in seconds. `share` is the loudness relative to the first tone.
        constexpr struct {
            double pitch, share, duration;
        } Tones[] = {{98, 1, 1.6},     {147, 0.7, 1.3},  {203, 0.6, 1.1}, {262, 0.45, 0.9},
                     {331, 0.4, 0.75}, {427, 0.3, 0.55}, {558, 0.2, 0.4}, {811, 0.12, 0.25}};
        for (size_t i = 0; i < m_samples.size(); ++i) {
            const double time = static_cast<double>(i) / Rate;
            for (const auto& [pitch, share, duration] : Tones) {
                // The higher a tone, the later it reaches its full volume after the stroke.
                const double rise = 1 - std::exp(-time * 6000 / pitch);
                m_samples[i] +=
                    loudness * share * rise * std::exp(-time / duration) * std::sin(pitch * TwoPi * time);
            }
        }
    }

    /// Returns the samples, which fade out at the end. `loudness`: the highest volume, from 0 to 1.
    std::vector<float> ToSamples(double loudness) const {
        double loudest = 0;
        for (const double sample : m_samples) loudest = std::max(loudest, std::abs(sample));

        std::vector<float> finished;
        const double end = static_cast<double>(m_samples.size()), fade = 0.15 * Rate;
        for (const double sample : m_samples) {
            const double fadeOut = std::min((end - static_cast<double>(finished.size())) / fade, 1.0);
            // Compress the loudest samples smoothly.
            finished.push_back(static_cast<float>(std::tanh(1.4 * sample / loudest) * loudness * fadeOut));
        }
        return finished;
    }

private:
    std::vector<double> m_samples;
    uint32_t m_random = 5;  // state of the random number generator
};

std::vector<float> ClapSound() {
    TheatreSound sound(/*seconds=*/2.4);
    sound.AddPerson(/*start=*/0.02, /*end=*/2.3, /*loudness=*/1);
    return sound.ToSamples(/*loudness=*/0.5);
}

/// Returns the applause of a full house. It grows for almost two seconds, and thins out towards the end.
std::vector<float> ApplauseSound() {
    TheatreSound sound(/*seconds=*/8);
    constexpr int People = 260;
    for (int i = 0; i < People; ++i) {
        const double distance = sound.Random();  // from 0 to 1
        sound.AddPerson(/*start=*/1.8 * sound.Random(), /*end=*/8 - 4.5 * sound.Random(),
                        /*loudness=*/1 / (1 + 9 * distance));
    }
    return sound.ToSamples(/*loudness=*/0.6);
}

std::vector<float> GongSound() {
    TheatreSound sound(/*seconds=*/4);
    sound.AddGong(/*loudness=*/1);
    return sound.ToSamples(/*loudness=*/0.55);
}

}  // namespace

void WriteApplause(const std::string& assets, const std::string& theatreAssets) {
    constexpr auto Folder = "/Sounds/Theatre/";
    // The client plays the clapping of single people itself. The other sounds belong to the theatre's scene.
    WriteSound(assets + Folder + "Clap", ClapSound());
    WriteSound(theatreAssets + Folder + "Applause", ApplauseSound());
    WriteSound(theatreAssets + Folder + "Gong", GongSound());
}

}  // namespace content
