#include "content/generators/shape/Noise.h"

#include <cmath>

namespace content {

namespace {

/// Returns the random value, from 0 to 1, of a point with whole coordinates.
float CornerNoise(int x, int y, int z) {
    return Random(static_cast<uint32_t>(x * 73856093) ^ static_cast<uint32_t>(y * 19349663) ^
                  static_cast<uint32_t>(z * 83492791));
}

}  // namespace

Vector3 Dice::Direction() {
    const float up = Next(-1, 1);
    const float turn = Next(0, 6.2831853f);
    const float horizontal = std::sqrt(1 - up * up);
    return {std::cos(turn) * horizontal, up, std::sin(turn) * horizontal};
}

float Noise(Vector3 position) {
    // Interpolate between the random values at the eight corners of the unit cube around the position. Ease
    // the shares, so that the noise has no creases between the cubes.
    const int x = static_cast<int>(std::floor(position.x)), y = static_cast<int>(std::floor(position.y)),
              z = static_cast<int>(std::floor(position.z));
    const float u = engine::EaseInOut(position.x - x), v = engine::EaseInOut(position.y - y),
                w = engine::EaseInOut(position.z - z);
    const auto alongX = [&](int dy, int dz) {
        return Lerp(CornerNoise(x, y + dy, z + dz), CornerNoise(x + 1, y + dy, z + dz), u);
    };
    const float front = Lerp(alongX(0, 0), alongX(1, 0), v);
    const float back = Lerp(alongX(0, 1), alongX(1, 1), v);
    return Lerp(front, back, w) * 2 - 1;
}

}  // namespace content
