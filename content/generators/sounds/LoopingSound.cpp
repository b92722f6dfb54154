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
    const double x = std::clamp(part, 0.0, 1.0);
    return x * x * (3 - 2 * x);
}

/// Returns a sample of a human voice. `phase`: position in the period of its lowest tone, in radians;
/// `pitch`: frequency of that tone; `vowel`: from 0 for a closed vowel to 1 for an open one.
double VoiceSample(double phase, double pitch, double vowel) {
    // The formants: two frequencies that the mouth amplifies, which depend on the vowel. Overtones near them
    // are the loudest.
    const double lowFormant = 300 + 420 * vowel, highFormant = 1900 - 900 * vowel;
    constexpr double HighestTone = 2800;

    // The sine of each overtone follows from those of the two before it, without a call of std::sin().
    double previousSine = 0, sine = std::sin(phase);
    const double twoCosines = 2 * std::cos(phase);
    double sum = 0;
    for (double tone = pitch; tone < HighestTone; tone += pitch) {
        const double fromLow = (tone - lowFormant) / 130, fromHigh = (tone - highFormant) / 220;
        sum +=
            sine * (1 - tone / HighestTone) * (1 / (1 + fromLow * fromLow) + 0.3 / (1 + fromHigh * fromHigh));
        previousSine = std::exchange(sine, twoCosines * sine - previousSine);
    }
    return sum;
}

}  // namespace

// Adds a sound. `wave` returns the sample for a time in seconds since `start`.
template <typename Wave>
void LoopingSound::Add(double start, double duration, Wave&& wave) {
    const auto first = static_cast<size_t>(start * Rate), count = static_cast<size_t>(duration * Rate);
    // What lasts beyond the end of the loop continues at its beginning.
    for (size_t i = 0; i < count; ++i)
        m_samples[(first + i) % m_samples.size()] += wave(static_cast<double>(i) / Rate);
}

// Returns a random number from -1 to 1. Many of them in a row are noise.
double LoopingSound::Noise() {
    m_random = m_random * 1664525 + 1013904223;
    return static_cast<double>(m_random) / 2147483648.0 - 1;
}

void LoopingSound::AddChime(double start, int note, double loudness, double decay) {
    const double radiansPerSecond = PitchOf(note) * TwoPi, duration = decay * 4;
    Add(start, duration, [=](double time) {
        // A tone with overtones: the higher they are, the faster they fade. `envelope` avoids clicks at the
        // beginning and at the end.
        const double fall = std::exp(-time / decay);
        const double envelope = Ease(time / 0.006) * Ease((duration - time) / 0.2);
        return loudness * envelope *
               (fall * std::sin(radiansPerSecond * time) +
                0.32 * fall * fall * std::sin(2 * radiansPerSecond * time) +
                0.10 * fall * fall * fall * std::sin(3 * radiansPerSecond * time) +
                0.16 * std::exp(-time / 0.07) * std::sin(4 * radiansPerSecond * time));
    });
}

void LoopingSound::AddBowedNote(double start, double duration, int note, double loudness) {
    const double radiansPerSecond = PitchOf(note) * TwoPi, fadeSeconds = duration * 0.3;
    Add(start, duration, [=](double time) {
        const double volume = loudness * Ease(time / fadeSeconds) * Ease((duration - time) / fadeSeconds);
        // Two strings that are slightly out of tune, and an overtone.
        return volume *
               (std::sin(radiansPerSecond * 0.9985 * time) + std::sin(radiansPerSecond * 1.0015 * time) +
                0.25 * std::sin(2 * radiansPerSecond * 1.001 * time));
    });
}

void LoopingSound::AddBassNote(double start, int note, double loudness) {
    const double radiansPerSecond = PitchOf(note) * TwoPi;
    constexpr double Duration = 3;
    Add(start, Duration, [=](double time) {
        // Begin and end softly, without clicks.
        const double volume =
            loudness * Ease(time / 0.012) * Ease((Duration - time) / 0.3) * std::exp(-time / 0.8);
        return volume * (std::sin(radiansPerSecond * time) + 0.35 * std::sin(2 * radiansPerSecond * time) +
                         0.1 * std::sin(3 * radiansPerSecond * time));
    });
}

void LoopingSound::AddDrumBeat(double start, double loudness) {
    constexpr double Duration = 0.4;
    Add(start, Duration, [=](double time) {
        // The drum's pitch falls from 120 to 48 hertz: it is 48 + 72 * exp(-time / 0.03). `periods` is the
        // integral of the pitch.
        const double periods = 48 * time + 72 * 0.03 * (1 - std::exp(-time / 0.03));
        const double volume =
            loudness * Ease(time / 0.003) * Ease((Duration - time) / 0.1) * std::exp(-time / 0.11);
        return volume * std::sin(periods * TwoPi);
    });
}

// Adds the short hiss of a brush on a drum.
void LoopingSound::AddBrushStroke(double start, double loudness) {
    constexpr double Duration = 0.12;
    double previousNoise = 0;
    Add(start, Duration, [&, loudness](double time) {
        // The difference between two samples of noise has mainly the high frequencies.
        const double noise = Noise(), hiss = noise - previousNoise;
        previousNoise = noise;
        return loudness * Ease(time / 0.004) * Ease((Duration - time) / 0.03) * std::exp(-time / 0.03) * hiss;
    });
}

// Adds a bird's note, which glides from one pitch to another, in hertz.
void LoopingSound::AddChirp(double start, double duration, double firstPitch, double lastPitch,
                            double loudness) {
    double phase = 0;  // in radians
    Add(start, duration, [&, loudness](double time) {
        const double progress = time / duration;  // from 0 to 1
        phase += (firstPitch + (lastPitch - firstPitch) * Ease(progress)) * TwoPi / Rate;
        const double volume = loudness * Ease(progress / 0.25) * Ease((1 - progress) / 0.6);
        return volume * (std::sin(phase) + 0.08 * std::sin(2 * phase));
    });
}

// Adds a sentence of meaningless speech. `pitch`: pitch of the voice in hertz.
void LoopingSound::AddSpeech(double start, double duration, double pitch, double loudness) {
    constexpr double UsualLength = 0.17;  // of a syllable, in seconds
    // The current syllable. Its vowel changes into that of the next one.
    double vowel = Random(), nextVowel = Random(), syllableStart = 0, length = UsualLength,
           syllableVolume = 1;
    double phase = 0;  // of the voice, in radians
    Add(start, duration, [&, loudness](double time) {
        const bool isNextSyllable = time >= syllableStart + length;
        if (isNextSyllable) {
            syllableStart += length;
            length = UsualLength * (0.7 + 0.8 * Random());
            syllableVolume = 0.45 + 0.55 * Random();
            vowel = std::exchange(nextVowel, Random());
        }

        // The pitch falls towards the end of the sentence. The voice fades between syllables, because the
        // mouth closes there.
        const double progress = (time - syllableStart) / length;  // of the syllable, from 0 to 1
        const double currentPitch =
            pitch * (1.12 - 0.24 * time / duration + 0.06 * std::sin(progress * TwoPi / 2));
        const double volume = loudness * syllableVolume * Ease(progress / 0.25) *
                              Ease((1 - progress) / 0.35) * Ease((duration - time) / 0.1);
        phase += currentPitch * TwoPi / Rate;

        const double currentVowel = vowel + (nextVowel - vowel) * Ease(2 * progress - 1);
        return volume * VoiceSample(phase, currentPitch, currentVowel);
    });
}

void LoopingSound::AddWaterWave(double start, double duration, double loudness) {
    // States of the filters that turn noise into the sound of water. The first two remove high frequencies,
    // one after the other. `lowOnly` has only the lowest ones, which are subtracted.
    double filtered = 0, filteredTwice = 0, lowOnly = 0;
    Add(start, duration, [&, loudness](double time) {
        // The sound is brightest when the wave breaks. `brightness` is its highest frequency in hertz.
        const double progress = time / duration;  // of the wave, from 0 to 1
        const double brightness = 250 + 900 * Ease(progress / 0.3) * Ease((1 - progress) / 0.6);
        // A filter follows its input by this share of the difference in each sample.
        const double share = 1 - std::exp(-TwoPi * brightness / Rate);
        filtered += share * (Noise() - filtered);
        filteredTwice += share * (filtered - filteredTwice);
        lowOnly += 0.02 * (filteredTwice - lowOnly);
        return loudness * Ease(progress / 0.35) * Ease((1 - progress) / 0.65) * (filteredTwice - lowOnly);
    });
}

void LoopingSound::AddBubble(double start, double pitch, double loudness, double decay) {
    const double duration = decay * 5;
    Add(start, duration, [=](double time) {
        // The pitch rises while the bubble does, by 40 % until the time `decay`. `periods` is the integral of
        // the pitch.
        const double periods = pitch * (time + 2 * time * time / decay * 0.1);
        const double volume =
            loudness * Ease(time / 0.001) * Ease((duration - time) / decay) * std::exp(-time / decay);
        return volume * std::sin(periods * TwoPi);
    });
}

// Adds noise with frequencies between `deepest` and `sharpest`, in hertz.
void LoopingSound::AddNoise(double loudness, double deepest, double sharpest) {
    std::vector<double> noise(m_samples.size());
    for (double& sample : noise) sample = Noise();

    // States of the filters. The first two remove the frequencies above `sharpest`, one after the other.
    // `lowOnly` has only those below `deepest`, which are subtracted. In each sample, a filter follows its
    // input by a share of the difference.
    const double fastShare = 1 - std::exp(-TwoPi * sharpest / Rate);
    const double slowShare = 1 - std::exp(-TwoPi * deepest / Rate);
    double filtered = 0, filteredTwice = 0, lowOnly = 0;

    // Run the filters over the noise twice, and use only the second result. The filters then begin in the
    // same state in which they end, so the loop has no break.
    for (size_t i = 0; i < 2 * noise.size(); ++i) {
        const size_t position = i % noise.size();
        filtered += fastShare * (noise[position] - filtered);
        filteredTwice += fastShare * (filtered - filteredTwice);
        lowOnly += slowShare * (filteredTwice - lowOnly);
        const bool isFirstRun = i < noise.size();
        if (isFirstRun) continue;

        // Let the volume change a little, with whole periods in the loop.
        const double angle = static_cast<double>(position) / static_cast<double>(noise.size()) * TwoPi;
        const double volume = 1 + 0.12 * std::sin(3 * angle) + 0.08 * std::sin(7 * angle + 1);
        m_samples[position] += loudness * volume * (filteredTwice - lowOnly);
    }
}

void LoopingSound::AddEcho(double loudness) {
    // Six echoes with different delays, in seconds. Each of them repeats the sound again and again, with less
    // of the high frequencies each time.
    const std::vector<double> original = m_samples;
    for (const double delay : {0.0297, 0.0371, 0.0411, 0.0437, 0.0531, 0.0673}) {
        // What the walls send back, in a ring buffer that is as long as the delay.
        std::vector<double> echoes(static_cast<size_t>(delay * Rate));
        const double remainingShare = std::pow(0.001, delay / 1.8);  // a thousandth is left after 1.8 seconds
        double muffledEcho = 0;  // the current echo with less of the high frequencies

        // Run three times through the loop, and use only the last time. The echo of the loop's end is then
        // heard at its beginning.
        for (size_t i = 0; i < 3 * original.size(); ++i) {
            double& stored = echoes[i % echoes.size()];
            const double echo = stored;
            muffledEcho += 0.45 * (echo - muffledEcho);
            const bool isLastRun = i >= 2 * original.size();
            if (isLastRun) m_samples[i % original.size()] += loudness * echo / 6;
            stored = original[i % original.size()] + remainingShare * muffledEcho;  // for the next repetition
        }
    }
}

std::vector<float> LoopingSound::ToSamples(double loudness) const {
    double power = 0;
    for (const double sample : m_samples) power += sample * sample;
    const double averageVolume = std::sqrt(power / static_cast<double>(m_samples.size()));
    const double scale = loudness / averageVolume;

    std::vector<float> finished;
    // Compress rare peaks smoothly instead of clipping them.
    for (const double sample : m_samples) finished.push_back(static_cast<float>(std::tanh(sample * scale)));
    return finished;
}

}  // namespace content
