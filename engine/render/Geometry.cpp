#include "engine/render/Geometry.h"

#include <algorithm>
#include <cmath>

namespace engine {

Bounds Bounds::Joined(const Bounds& other) const {
    const Vector3 a = Min(), b = other.Min(), c = Max(), d = other.Max();
    return FromCorners({std::min(a.x, b.x), std::min(a.y, b.y), std::min(a.z, b.z)},
                       {std::max(c.x, d.x), std::max(c.y, d.y), std::max(c.z, d.z)});
}

Bounds Bounds::Moved(const Matrix& place) const {
    const float* m = place.m;
    const auto reach = [&](int row) {
        return std::abs(m[row]) * extents.x + std::abs(m[4 + row]) * extents.y +
               std::abs(m[8 + row]) * extents.z;
    };
    return {place.Point(centre), {reach(0), reach(1), reach(2)}};
}

}  // namespace engine
