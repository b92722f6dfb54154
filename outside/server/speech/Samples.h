#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <vector>

namespace outside::speech {

// Sound with one channel of 16-bit samples.

using Samples = std::vector<int16_t>;

/// How many a second the speech services take and give.
constexpr int Rate = 16000;

/// The same sound with another number of samples a second, without what the lower number can't carry.
Samples Resample(std::span<const int16_t> samples, int from, int to);

/// The bytes of the samples, as they travel.
std::string ToBytes(std::span<const int16_t> samples);
/// An odd byte at the end is left out.
Samples FromBytes(std::string_view bytes);

/// A WAV file: a head of 44 bytes, then the samples.
std::string ToWav(std::span<const int16_t> samples, int rate = Rate);
/// At this rate, with all channels mixed into one. Throws std::runtime_error for what is no WAV file of 16
/// bits.
Samples FromWav(std::string_view wav, int rate = Rate);

}  // namespace outside::speech
