#pragma once

#include <cstdint>

#include "content/generators/shape/Surface.h"

namespace content {

/// Returns a pseudo-random number from 0 to 1 that depends only on `seed`.
inline float Random(uint32_t seed) {
    // Mix the bits, so that neighbouring seeds give unrelated numbers.
    seed = seed * 2654435761u + 12345;
    seed = (seed ^ 61) ^ (seed >> 16);
    seed *= 9;
    seed ^= seed >> 4;
    seed *= 0x27d4eb2d;
    seed ^= seed >> 15;
    return static_cast<float>(seed & 0xffffff) / 0xffffff;
}

/// A random number generator. The same seed gives the same sequence.
class Dice {
public:
    /// Spreads the seeds, because Next() counts `m_seed` up. Otherwise, neighbouring seeds would give the
    /// same sequence, shifted by one.
    explicit Dice(uint32_t seed) : m_seed(seed * 10007) {}
    float Next(float from, float to) { return from + (to - from) * Random(++m_seed); }
    /// Returns a random index below `count`.
    size_t Pick(size_t count) {
        // Next() can return its upper limit, so the limit must be below `count`.
        return static_cast<size_t>(Next(0, static_cast<float>(count) - 0.001f));
    }
    Vector3 Direction();

private:
    uint32_t m_seed;
};

/// Returns smooth noise from -1 to 1. Its waves are about one unit long.
float Noise(Vector3 position);

}  // namespace content
