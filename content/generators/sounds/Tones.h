#pragma once

#include <string>
#include <vector>

namespace content {

/// Sample rate of short sounds, in hertz.
constexpr int Rate = 22050;
constexpr double TwoPi = 6.283185307179586;

/// A tone that glides from one pitch to another, together with a fainter tone one octave higher.
struct Tone {
    double from, to;         // hertz
    double start, duration;  // seconds
    double loudness;
    /// Share of the tone's length, from 0 to 1, during which the tone gets louder. During the rest, it fades
    /// out.
    double attack = 0.05;
};

/// Mixes the tones into one sound that is `seconds` long.
std::vector<float> MixTones(double seconds, const std::vector<Tone>& tones);

/// Writes `samples` as a mono WAV file. `path` is its path without the suffix ".wav".
void WriteSound(const std::string& path, const std::vector<float>& samples, int rate = Rate);

}  // namespace content
