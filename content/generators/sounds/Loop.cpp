#include "content/generators/sounds/Loop.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "content/generators/sounds/Tones.h"

namespace content {

namespace {

double PitchOf(int note) { return 440 * std::pow(2, (note - 69) / 12.0); }
/// From 0 to 1 without a corner at either end.
double Ease(double part) {
    const double way = std::clamp(part, 0.0, 1.0);
    return way * way * (3 - 2 * way);
}

}  // namespace

template <typename Wave>
void Loop::Add(double start, double lasts, Wave&& wave) {
    const auto first = static_cast<size_t>(start * Rate), count = static_cast<size_t>(lasts * Rate);
    for (size_t i = 0; i < count; ++i)
        m_samples[(first + i) % m_samples.size()] += wave(static_cast<double>(i) / Rate);
}

double Loop::Noise() {
    m_random = m_random * 1664525 + 1013904223;
    return static_cast<double>(m_random) / 2147483648.0 - 1;
}

void Loop::Strike(double start, int note, double loudness, double lasts) {
    const double pitch = PitchOf(note) * Turn;
    Add(start, lasts * 4, [=](double time) {
        const double fall = std::exp(-time / lasts),
                     soft = Ease(time / 0.006) * Ease((lasts * 4 - time) / 0.2);
        return loudness * soft *
               (fall * std::sin(pitch * time) + 0.32 * fall * fall * std::sin(2 * pitch * time) +
                0.10 * fall * fall * fall * std::sin(3 * pitch * time) +
                0.16 * std::exp(-time / 0.07) * std::sin(4 * pitch * time));
    });
}

void Loop::Swell(double start, double lasts, int note, double loudness) {
    const double pitch = PitchOf(note) * Turn, swell = lasts * 0.3;
    Add(start, lasts, [=](double time) {
        const double level = loudness * Ease(time / swell) * Ease((lasts - time) / swell);
        return level * (std::sin(pitch * 0.9985 * time) + std::sin(pitch * 1.0015 * time) +
                        0.25 * std::sin(2 * pitch * 1.001 * time));
    });
}

void Loop::Pluck(double start, int note, double loudness) {
    const double pitch = PitchOf(note) * Turn;
    Add(start, 3, [=](double time) {
        return loudness * Ease(time / 0.012) * Ease((3 - time) / 0.3) * std::exp(-time / 0.8) *
               (std::sin(pitch * time) + 0.35 * std::sin(2 * pitch * time) +
                0.1 * std::sin(3 * pitch * time));
    });
}

void Loop::Drum(double start, double loudness) {
    Add(start, 0.4, [=](double time) {
        // Its pitch falls from 120 to 48 hertz.
        const double turns = 48 * time + 72 * 0.03 * (1 - std::exp(-time / 0.03));
        return loudness * Ease(time / 0.003) * Ease((0.4 - time) / 0.1) * std::exp(-time / 0.11) *
               std::sin(turns * Turn);
    });
}

void Loop::Brush(double start, double loudness) {
    double last = 0;
    Add(start, 0.12, [&, loudness](double time) {
        const double noise = Noise(), sharp = noise - last;
        last = noise;
        return loudness * Ease(time / 0.004) * Ease((0.12 - time) / 0.03) * std::exp(-time / 0.03) * sharp;
    });
}

void Loop::Chirp(double start, double lasts, double from, double to, double loudness) {
    double turns = 0;
    Add(start, lasts, [&, loudness](double time) {
        const double part = time / lasts;
        turns += (from + (to - from) * Ease(part)) * Turn / Rate;
        const double level = loudness * Ease(part / 0.25) * Ease((1 - part) / 0.6);
        return level * (std::sin(turns) + 0.08 * std::sin(2 * turns));
    });
}

void Loop::Talk(double start, double lasts, double pitch, double loudness) {
    constexpr double Syllable = 0.17, Highest = 2800;
    double turns = 0, open = Any(), next = Any(), begins = 0, length = Syllable, strength = 1;
    Add(start, lasts, [&, loudness](double time) {
        if (time >= begins + length) {
            begins += length;
            length = Syllable * (0.7 + 0.8 * Any());
            strength = 0.45 + 0.55 * Any();
            open = std::exchange(next, Any());
        }
        const double part = (time - begins) / length, vowel = open + (next - open) * Ease(2 * part - 1);
        // The voice falls towards the end, and the mouth closes between syllables.
        const double height = pitch * (1.12 - 0.24 * time / lasts + 0.06 * std::sin(part * Turn / 2));
        const double level =
            loudness * strength * Ease(part / 0.25) * Ease((1 - part) / 0.35) * Ease((lasts - time) / 0.1);
        turns += height * Turn / Rate;
        // Of each overtone as much as the mouth lets through.
        const double first = 300 + 420 * vowel, second = 1900 - 900 * vowel;
        double sum = 0, last = 0, now = std::sin(turns);
        const double twice = 2 * std::cos(turns);
        for (double tone = height; tone < Highest; tone += height) {
            const double low = (tone - first) / 130, high = (tone - second) / 220;
            sum += now * (1 - tone / Highest) * (1 / (1 + low * low) + 0.3 / (1 + high * high));
            last = std::exchange(now, twice * now - last);
        }
        return level * sum;
    });
}

void Loop::Lap(double start, double lasts, double loudness) {
    double soft = 0, softer = 0, deep = 0;
    Add(start, lasts, [&, loudness](double time) {
        const double part = time / lasts;
        // It gets brighter where it breaks.
        const double bright = 250 + 900 * Ease(part / 0.3) * Ease((1 - part) / 0.6);
        const double fast = 1 - std::exp(-Turn * bright / Rate);
        soft += fast * (Noise() - soft);
        softer += fast * (soft - softer);
        deep += 0.02 * (softer - deep);
        return loudness * Ease(part / 0.35) * Ease((1 - part) / 0.65) * (softer - deep);
    });
}

void Loop::Drop(double start, double pitch, double loudness, double lasts) {
    Add(start, lasts * 5, [=](double time) {
        const double turns = pitch * (time + 2 * time * time / lasts * 0.1);
        return loudness * Ease(time / 0.001) * Ease((lasts * 5 - time) / lasts) * std::exp(-time / lasts) *
               std::sin(turns * Turn);
    });
}

void Loop::Rush(double loudness, double deepest, double sharpest) {
    std::vector<double> noise(m_samples.size());
    for (double& sample : noise) sample = Noise();
    const double fast = 1 - std::exp(-Turn * sharpest / Rate), slow = 1 - std::exp(-Turn * deepest / Rate);
    double soft = 0, softer = 0, deep = 0;
    // The second time round the filters know what was before the beginning.
    for (size_t i = 0; i < 2 * noise.size(); ++i) {
        const size_t place = i % noise.size();
        soft += fast * (noise[place] - soft);
        softer += fast * (soft - softer);
        deep += slow * (softer - deep);
        if (i < noise.size()) continue;
        const double part = static_cast<double>(place) / static_cast<double>(noise.size()) * Turn;
        const double breath = 1 + 0.12 * std::sin(3 * part) + 0.08 * std::sin(7 * part + 1);
        m_samples[place] += loudness * breath * (softer - deep);
    }
}

void Loop::Echo(double loudness) {
    const std::vector<double> dry = m_samples;
    for (const double delay : {0.0297, 0.0371, 0.0411, 0.0437, 0.0531, 0.0673}) {
        std::vector<double> line(static_cast<size_t>(delay * Rate));
        const double stays = std::pow(0.001, delay / 1.8);
        double soft = 0;
        for (size_t i = 0; i < 3 * dry.size(); ++i) {
            double& back = line[i % line.size()];
            soft += 0.45 * (back - soft);
            if (i >= 2 * dry.size()) m_samples[i % dry.size()] += loudness * back / 6;
            back = dry[i % dry.size()] + stays * soft;
        }
    }
}

std::vector<float> Loop::Finish(double loudness) const {
    double power = 0;
    for (const double sample : m_samples) power += sample * sample;
    const double scale = loudness / std::sqrt(power / static_cast<double>(m_samples.size()));
    std::vector<float> finished;
    // A rare peak bends instead of breaking.
    for (const double sample : m_samples) finished.push_back(static_cast<float>(std::tanh(sample * scale)));
    return finished;
}

}  // namespace content
