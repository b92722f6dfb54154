#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <vector>

namespace outside::speech {

// All sound here has one channel and 16-bit samples.

using Samples = std::vector<int16_t>;

/// Samples per second of the sound that the speech services receive and return by default.
constexpr int Rate = 16000;

/// Converts sound from one sample rate to another. Removes frequencies that are too high for the new rate.
Samples Resample(std::span<const int16_t> samples, int from, int to);

/// Returns the samples as raw bytes, the form in which they are sent.
std::string ToBytes(std::span<const int16_t> samples);
/// Reads samples from raw bytes. Ignores an odd byte at the end.
Samples FromBytes(std::string_view bytes);

/// Returns a WAV file, which has a header of 44 bytes and then the samples.
std::string ToWav(std::span<const int16_t> samples, int rate = Rate);
/// Reads a WAV file, mixes its channels into one, and converts it to `rate`. Throws std::runtime_error if it
/// isn't a WAV file with 16-bit samples.
Samples FromWav(std::string_view wav, int rate = Rate);

}  // namespace outside::speech
