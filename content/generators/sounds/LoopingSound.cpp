#include "content/generators/sounds/LoopingSound.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "content/generators/sounds/Tones.h"

namespace content {

namespace {

double PitchOf(int note) { return 440 * std::pow(2, (note - 69) / 12.0); }
/// Returns a smooth transition from 0 to 1 while `part` goes from 0 to 1.
double Ease(double part) {
    const double way = std::clamp(part, 0.0, 1.0);
    return way * way * (3 - 2 * way);
}

}  // namespace

template <typename Wave>
void LoopingSound::Add(double start, double lasts, Wave&& wave) {
    const auto first = static_cast<size_t>(start * Rate), count = static_cast<size_t>(lasts * Rate);
    for (size_t i = 0; i < count; ++i)
        m_samples[(first + i) % m_samples.size()] += wave(static_cast<double>(i) / Rate);
}

double LoopingSound::Noise() {
    m_random = m_random * 1664525 + 1013904223;
    return static_cast<double>(m_random) / 2147483648.0 - 1;
}

void LoopingSound::AddChime(double start, int note, double loudness, double decay) {
    const double pitch = PitchOf(note) * TwoPi;
    Add(start, decay * 4, [=](double time) {
        const double fall = std::exp(-time / decay),
                     soft = Ease(time / 0.006) * Ease((decay * 4 - time) / 0.2);
        return loudness * soft *
               (fall * std::sin(pitch * time) + 0.32 * fall * fall * std::sin(2 * pitch * time) +
                0.10 * fall * fall * fall * std::sin(3 * pitch * time) +
                0.16 * std::exp(-time / 0.07) * std::sin(4 * pitch * time));
    });
}

void LoopingSound::AddBowedNote(double start, double lasts, int note, double loudness) {
    const double pitch = PitchOf(note) * TwoPi, swell = lasts * 0.3;
    Add(start, lasts, [=](double time) {
        const double level = loudness * Ease(time / swell) * Ease((lasts - time) / swell);
        return level * (std::sin(pitch * 0.9985 * time) + std::sin(pitch * 1.0015 * time) +
                        0.25 * std::sin(2 * pitch * 1.001 * time));
    });
}

void LoopingSound::AddBassNote(double start, int note, double loudness) {
    const double pitch = PitchOf(note) * TwoPi;
    Add(start, 3, [=](double time) {
        return loudness * Ease(time / 0.012) * Ease((3 - time) / 0.3) * std::exp(-time / 0.8) *
               (std::sin(pitch * time) + 0.35 * std::sin(2 * pitch * time) +
                0.1 * std::sin(3 * pitch * time));
    });
}

void LoopingSound::AddDrumBeat(double start, double loudness) {
    Add(start, 0.4, [=](double time) {
        // The drum's pitch falls from 120 to 48 hertz.
        const double turns = 48 * time + 72 * 0.03 * (1 - std::exp(-time / 0.03));
        return loudness * Ease(time / 0.003) * Ease((0.4 - time) / 0.1) * std::exp(-time / 0.11) *
               std::sin(turns * TwoPi);
    });
}

void LoopingSound::AddBrushStroke(double start, double loudness) {
    double last = 0;
    Add(start, 0.12, [&, loudness](double time) {
        const double noise = Noise(), sharp = noise - last;
        last = noise;
        return loudness * Ease(time / 0.004) * Ease((0.12 - time) / 0.03) * std::exp(-time / 0.03) * sharp;
    });
}

void LoopingSound::AddChirp(double start, double lasts, double from, double to, double loudness) {
    double turns = 0;
    Add(start, lasts, [&, loudness](double time) {
        const double part = time / lasts;
        turns += (from + (to - from) * Ease(part)) * TwoPi / Rate;
        const double level = loudness * Ease(part / 0.25) * Ease((1 - part) / 0.6);
        return level * (std::sin(turns) + 0.08 * std::sin(2 * turns));
    });
}

void LoopingSound::AddSpeech(double start, double lasts, double pitch, double loudness) {
    constexpr double Syllable = 0.17, Highest = 2800;
    double turns = 0, open = Random(), next = Random(), begins = 0, length = Syllable, strength = 1;
    Add(start, lasts, [&, loudness](double time) {
        if (time >= begins + length) {
            begins += length;
            length = Syllable * (0.7 + 0.8 * Random());
            strength = 0.45 + 0.55 * Random();
            open = std::exchange(next, Random());
        }
        const double part = (time - begins) / length, vowel = open + (next - open) * Ease(2 * part - 1);
        // The pitch falls towards the end of the sentence. The voice fades between syllables, because the
        // mouth closes there.
        const double height = pitch * (1.12 - 0.24 * time / lasts + 0.06 * std::sin(part * TwoPi / 2));
        const double level =
            loudness * strength * Ease(part / 0.25) * Ease((1 - part) / 0.35) * Ease((lasts - time) / 0.1);
        turns += height * TwoPi / Rate;
        // `first` and `second`: the two frequencies that the mouth amplifies, which depend on the vowel.
        // Overtones near them are the loudest.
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

void LoopingSound::AddWaterWave(double start, double lasts, double loudness) {
    double soft = 0, softer = 0, deep = 0;
    Add(start, lasts, [&, loudness](double time) {
        const double part = time / lasts;
        // The sound is brightest when the wave breaks.
        const double bright = 250 + 900 * Ease(part / 0.3) * Ease((1 - part) / 0.6);
        const double fast = 1 - std::exp(-TwoPi * bright / Rate);
        soft += fast * (Noise() - soft);
        softer += fast * (soft - softer);
        deep += 0.02 * (softer - deep);
        return loudness * Ease(part / 0.35) * Ease((1 - part) / 0.65) * (softer - deep);
    });
}

void LoopingSound::AddBubble(double start, double pitch, double loudness, double decay) {
    Add(start, decay * 5, [=](double time) {
        const double turns = pitch * (time + 2 * time * time / decay * 0.1);
        return loudness * Ease(time / 0.001) * Ease((decay * 5 - time) / decay) * std::exp(-time / decay) *
               std::sin(turns * TwoPi);
    });
}

void LoopingSound::AddNoise(double loudness, double deepest, double sharpest) {
    std::vector<double> noise(m_samples.size());
    for (double& sample : noise) sample = Noise();
    const double fast = 1 - std::exp(-TwoPi * sharpest / Rate), slow = 1 - std::exp(-TwoPi * deepest / Rate);
    double soft = 0, softer = 0, deep = 0;
    // Run the filters over the noise twice, and use only the second result. The filters then begin in the
    // same state in which they end, so the loop has no break.
    for (size_t i = 0; i < 2 * noise.size(); ++i) {
        const size_t place = i % noise.size();
        soft += fast * (noise[place] - soft);
        softer += fast * (soft - softer);
        deep += slow * (softer - deep);
        if (i < noise.size()) continue;
        const double part = static_cast<double>(place) / static_cast<double>(noise.size()) * TwoPi;
        const double breath = 1 + 0.12 * std::sin(3 * part) + 0.08 * std::sin(7 * part + 1);
        m_samples[place] += loudness * breath * (softer - deep);
    }
}

void LoopingSound::AddEcho(double loudness) {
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

std::vector<float> LoopingSound::ToSamples(double loudness) const {
    double power = 0;
    for (const double sample : m_samples) power += sample * sample;
    const double scale = loudness / std::sqrt(power / static_cast<double>(m_samples.size()));
    std::vector<float> finished;
    // Compress rare peaks smoothly instead of clipping them.
    for (const double sample : m_samples) finished.push_back(static_cast<float>(std::tanh(sample * scale)));
    return finished;
}

}  // namespace content
