#include "engine/render/Geometry.h"

#include <algorithm>
#include <cmath>

namespace engine {

Bounds Bounds::Joined(const Bounds& other) const {
    const Vector3 a = Min(), b = other.Min(), c = Max(), d = other.Max();
    return FromCorners({std::min(a.x, b.x), std::min(a.y, b.y), std::min(a.z, b.z)},
                       {std::max(c.x, d.x), std::max(c.y, d.y), std::max(c.z, d.z)});
}

}  // namespace engine
