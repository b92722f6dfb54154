#pragma once

#include <span>

#include "engine/base/Matrix.h"

namespace engine {

struct Ray {
    Vector3 origin, direction = Vector3::Forward();

    Vector3 At(float distance) const { return origin + direction * distance; }
};

/// Points with a distance of at least 0 lie on the normal's side.
struct Plane {
    Vector3 normal;
    float distance = 0;

    float DistanceTo(Vector3 point) const { return Dot(normal, point) + distance; }
};

/// An upright box.
struct Bounds {
    Vector3 centre, extents;

    static Bounds FromCorners(Vector3 low, Vector3 high) {
        return {(low + high) * 0.5f, (high - low) * 0.5f};
    }
    Vector3 Min() const { return centre - extents; }
    Vector3 Max() const { return centre + extents; }
    Vector3 Size() const { return extents * 2; }
    bool Contains(Vector3 p) const {
        const Vector3 d = p - centre;
        return std::abs(d.x) <= extents.x && std::abs(d.y) <= extents.y && std::abs(d.z) <= extents.z;
    }
    /// False when it lies wholly behind one of the planes.
    bool Reaches(std::span<const Plane> planes) const {
        for (const Plane& plane : planes) {
            const Vector3 n = plane.normal;
            const float reach =
                std::abs(n.x) * extents.x + std::abs(n.y) * extents.y + std::abs(n.z) * extents.z;
            if (plane.DistanceTo(centre) + reach < 0) return false;
        }
        return true;
    }
    /// The smallest box that holds both.
    Bounds Joined(const Bounds& other) const;
    /// The smallest upright box that holds this one after the move.
    Bounds Moved(const Matrix& place) const {
        const float* m = place.m;
        const auto reach = [&](int row) {
            return std::abs(m[row]) * extents.x + std::abs(m[4 + row]) * extents.y +
                   std::abs(m[8 + row]) * extents.z;
        };
        return {place.Point(centre), {reach(0), reach(1), reach(2)}};
    }
};

}  // namespace engine
