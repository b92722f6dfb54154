#include "content/generators/sounds/LoopingSound.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "content/generators/sounds/Tones.h"

namespace content {

namespace {

/// Returns the frequency of a note in hertz. `note` is a MIDI number.
double PitchOf(int note) { return 440 * std::pow(2, (note - 69) / 12.0); }

/// Returns a smooth transition from 0 to 1 while `part` goes from 0 to 1.
double Ease(double part) {
    const double way = std::clamp(part, 0.0, 1.0);
    return way * way * (3 - 2 * way);
}

/// Returns a sample of a human voice. `phase`: position in the period of its lowest tone, in radians;
/// `pitch`: frequency of that tone; `vowel`: from 0 for a closed vowel to 1 for an open one.
double VoiceSample(double phase, double pitch, double vowel) {
    // The two frequencies that the mouth amplifies, which depend on the vowel. Overtones near them are the
    // loudest.
    const double first = 300 + 420 * vowel, second = 1900 - 900 * vowel;
    constexpr double Highest = 2800;

    // The sine of each overtone follows from those of the two before it, without a call of std::sin().
    double last = 0, now = std::sin(phase);
    const double twice = 2 * std::cos(phase);
    double sum = 0;
    for (double tone = pitch; tone < Highest; tone += pitch) {
        const double low = (tone - first) / 130, high = (tone - second) / 220;
        sum += now * (1 - tone / Highest) * (1 / (1 + low * low) + 0.3 / (1 + high * high));
        last = std::exchange(now, twice * now - last);
    }
    return sum;
}

}  // namespace

template <typename Wave>
void LoopingSound::Add(double start, double lasts, Wave&& wave) {
    const auto first = static_cast<size_t>(start * Rate), count = static_cast<size_t>(lasts * Rate);
    // What lasts beyond the end of the loop continues at its beginning.
    for (size_t i = 0; i < count; ++i)
        m_samples[(first + i) % m_samples.size()] += wave(static_cast<double>(i) / Rate);
}

double LoopingSound::Noise() {
    m_random = m_random * 1664525 + 1013904223;
    return static_cast<double>(m_random) / 2147483648.0 - 1;
}

void LoopingSound::AddChime(double start, int note, double loudness, double decay) {
    const double pitch = PitchOf(note) * TwoPi, lasts = decay * 4;
    Add(start, lasts, [=](double time) {
        // A tone with overtones: the higher they are, the faster they fade. `soft` avoids clicks at the
        // beginning and at the end.
        const double fall = std::exp(-time / decay);
        const double soft = Ease(time / 0.006) * Ease((lasts - time) / 0.2);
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
        // Two strings that are slightly out of tune, and an overtone.
        return level * (std::sin(pitch * 0.9985 * time) + std::sin(pitch * 1.0015 * time) +
                        0.25 * std::sin(2 * pitch * 1.001 * time));
    });
}

void LoopingSound::AddBassNote(double start, int note, double loudness) {
    const double pitch = PitchOf(note) * TwoPi;
    constexpr double Lasts = 3;
    Add(start, Lasts, [=](double time) {
        const double level =
            loudness * Ease(time / 0.012) * Ease((Lasts - time) / 0.3) * std::exp(-time / 0.8);
        return level * (std::sin(pitch * time) + 0.35 * std::sin(2 * pitch * time) +
                        0.1 * std::sin(3 * pitch * time));
    });
}

void LoopingSound::AddDrumBeat(double start, double loudness) {
    constexpr double Lasts = 0.4;
    Add(start, Lasts, [=](double time) {
        // The drum's pitch falls from 120 to 48 hertz. `periods` is the integral of the pitch.
        const double periods = 48 * time + 72 * 0.03 * (1 - std::exp(-time / 0.03));
        const double level =
            loudness * Ease(time / 0.003) * Ease((Lasts - time) / 0.1) * std::exp(-time / 0.11);
        return level * std::sin(periods * TwoPi);
    });
}

void LoopingSound::AddBrushStroke(double start, double loudness) {
    constexpr double Lasts = 0.12;
    double last = 0;
    Add(start, Lasts, [&, loudness](double time) {
        // The difference between two samples of noise has mainly the high frequencies.
        const double noise = Noise(), sharp = noise - last;
        last = noise;
        return loudness * Ease(time / 0.004) * Ease((Lasts - time) / 0.03) * std::exp(-time / 0.03) * sharp;
    });
}

void LoopingSound::AddChirp(double start, double lasts, double from, double to, double loudness) {
    double phase = 0;  // in radians
    Add(start, lasts, [&, loudness](double time) {
        const double part = time / lasts;
        phase += (from + (to - from) * Ease(part)) * TwoPi / Rate;
        const double level = loudness * Ease(part / 0.25) * Ease((1 - part) / 0.6);
        return level * (std::sin(phase) + 0.08 * std::sin(2 * phase));
    });
}

void LoopingSound::AddSpeech(double start, double lasts, double pitch, double loudness) {
    constexpr double UsualLength = 0.17;  // of a syllable, in seconds
    // The current syllable. Its vowel changes into that of the next one.
    double vowel = Random(), nextVowel = Random(), begins = 0, length = UsualLength, strength = 1;
    double phase = 0;  // of the voice, in radians
    Add(start, lasts, [&, loudness](double time) {
        const bool isNextSyllable = time >= begins + length;
        if (isNextSyllable) {
            begins += length;
            length = UsualLength * (0.7 + 0.8 * Random());
            strength = 0.45 + 0.55 * Random();
            vowel = std::exchange(nextVowel, Random());
        }

        // The pitch falls towards the end of the sentence. The voice fades between syllables, because the
        // mouth closes there.
        const double part = (time - begins) / length;
        const double currentPitch = pitch * (1.12 - 0.24 * time / lasts + 0.06 * std::sin(part * TwoPi / 2));
        const double level =
            loudness * strength * Ease(part / 0.25) * Ease((1 - part) / 0.35) * Ease((lasts - time) / 0.1);
        phase += currentPitch * TwoPi / Rate;

        const double currentVowel = vowel + (nextVowel - vowel) * Ease(2 * part - 1);
        return level * VoiceSample(phase, currentPitch, currentVowel);
    });
}

void LoopingSound::AddWaterWave(double start, double lasts, double loudness) {
    // States of the filters that turn noise into the sound of water. `soft` and `softer` remove high
    // frequencies; `deep` has only the low ones, which are subtracted.
    double soft = 0, softer = 0, deep = 0;
    Add(start, lasts, [&, loudness](double time) {
        // The sound is brightest when the wave breaks. `highest` is its highest frequency in hertz.
        const double part = time / lasts;
        const double highest = 250 + 900 * Ease(part / 0.3) * Ease((1 - part) / 0.6);
        const double fast = 1 - std::exp(-TwoPi * highest / Rate);
        soft += fast * (Noise() - soft);
        softer += fast * (soft - softer);
        deep += 0.02 * (softer - deep);
        return loudness * Ease(part / 0.35) * Ease((1 - part) / 0.65) * (softer - deep);
    });
}

void LoopingSound::AddBubble(double start, double pitch, double loudness, double decay) {
    const double lasts = decay * 5;
    Add(start, lasts, [=](double time) {
        // The pitch rises while the bubble does. `periods` is the integral of the pitch.
        const double periods = pitch * (time + 2 * time * time / decay * 0.1);
        const double level =
            loudness * Ease(time / 0.001) * Ease((lasts - time) / decay) * std::exp(-time / decay);
        return level * std::sin(periods * TwoPi);
    });
}

void LoopingSound::AddNoise(double loudness, double deepest, double sharpest) {
    std::vector<double> noise(m_samples.size());
    for (double& sample : noise) sample = Noise();

    // States of the filters. `soft` and `softer` remove the frequencies above `sharpest`; `deep` has only
    // those below `deepest`, which are subtracted.
    const double fast = 1 - std::exp(-TwoPi * sharpest / Rate), slow = 1 - std::exp(-TwoPi * deepest / Rate);
    double soft = 0, softer = 0, deep = 0;

    // Run the filters over the noise twice, and use only the second result. The filters then begin in the
    // same state in which they end, so the loop has no break.
    for (size_t i = 0; i < 2 * noise.size(); ++i) {
        const size_t position = i % noise.size();
        soft += fast * (noise[position] - soft);
        softer += fast * (soft - softer);
        deep += slow * (softer - deep);
        const bool isFirstRun = i < noise.size();
        if (isFirstRun) continue;

        // Let the volume change a little, with whole periods in the loop.
        const double angle = static_cast<double>(position) / static_cast<double>(noise.size()) * TwoPi;
        const double volume = 1 + 0.12 * std::sin(3 * angle) + 0.08 * std::sin(7 * angle + 1);
        m_samples[position] += loudness * volume * (softer - deep);
    }
}

void LoopingSound::AddEcho(double loudness) {
    // Six echoes with different delays, in seconds. Each of them repeats the sound again and again, with less
    // of the high frequencies each time.
    const std::vector<double> original = m_samples;
    for (const double delay : {0.0297, 0.0371, 0.0411, 0.0437, 0.0531, 0.0673}) {
        // What the walls send back, in a ring buffer that is as long as the delay.
        std::vector<double> waiting(static_cast<size_t>(delay * Rate));
        const double remains = std::pow(0.001, delay / 1.8);  // after 1.8 seconds, a thousandth is left
        double soft = 0;

        // Run three times through the loop, and use only the last time. The echo of the loop's end is then
        // heard at its beginning.
        for (size_t i = 0; i < 3 * original.size(); ++i) {
            double& echo = waiting[i % waiting.size()];
            soft += 0.45 * (echo - soft);
            const bool isLastRun = i >= 2 * original.size();
            if (isLastRun) m_samples[i % original.size()] += loudness * echo / 6;
            echo = original[i % original.size()] + remains * soft;  // for the next repetition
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
