#pragma once

#include <string>
#include <vector>

namespace content {

/// Samples a second of the short sounds.
constexpr int Rate = 22050;
constexpr double Turn = 6.283185307179586;

/// A tone that glides from one height to another, with a fainter octave above.
struct Tone {
    double from, to;  // hertz
    double begins, lasts;
    double loudness;
    /// The share of its length in which it rises; the rest dies away.
    double rises = 0.05;
};

/// All of them in one sound of this length.
std::vector<float> Play(double seconds, const std::vector<Tone>& tones);

/// As "PATH.wav", with one channel.
void WriteSound(const std::string& path, const std::vector<float>& samples, int rate = Rate);

}  // namespace content
