#include "content/generators/shape/Noise.h"

#include <cmath>

namespace content {

namespace {

float CornerNoise(int x, int y, int z) {
    return Random(static_cast<uint32_t>(x * 73856093) ^ static_cast<uint32_t>(y * 19349663) ^
                  static_cast<uint32_t>(z * 83492791));
}

}  // namespace

Vector3 Dice::Direction() {
    const float up = Next(-1, 1), turn = Next(0, 6.2831853f), level = std::sqrt(1 - up * up);
    return {std::cos(turn) * level, up, std::sin(turn) * level};
}

float Noise(Vector3 position) {
    const int x = static_cast<int>(std::floor(position.x)), y = static_cast<int>(std::floor(position.y)),
              z = static_cast<int>(std::floor(position.z));
    const float u = engine::EaseInOut(position.x - x), v = engine::EaseInOut(position.y - y),
                w = engine::EaseInOut(position.z - z);
    const auto row = [&](int dy, int dz) {
        return Lerp(CornerNoise(x, y + dy, z + dz), CornerNoise(x + 1, y + dy, z + dz), u);
    };
    return Lerp(Lerp(row(0, 0), row(1, 0), v), Lerp(row(0, 1), row(1, 1), v), w) * 2 - 1;
}

}  // namespace content
