#pragma once

#include <span>

#include "engine/base/Matrix.h"

namespace engine {

struct Ray {
    Vector3 origin, direction = Vector3::Forward();

    Vector3 At(float distance) const { return origin + direction * distance; }
};

/// A plane. DistanceTo() is positive on the side to which the normal points.
struct Plane {
    Vector3 normal;
    float distance = 0;

    float DistanceTo(Vector3 point) const { return Dot(normal, point) + distance; }
};

/// An axis-aligned box. `extents` is half of its size.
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
    /// Returns false if the box is completely behind one of the planes.
    bool Intersects(std::span<const Plane> planes) const {
        for (const Plane& plane : planes) {
            // How much farther than the centre the box reaches in the direction of the normal.
            const Vector3 n = plane.normal;
            const float reach =
                std::abs(n.x) * extents.x + std::abs(n.y) * extents.y + std::abs(n.z) * extents.z;
            if (plane.DistanceTo(centre) + reach < 0) return false;
        }
        return true;
    }
    /// Returns the smallest box that contains this box and `other`.
    Bounds Joined(const Bounds& other) const;
    /// Transforms the box, and returns the smallest axis-aligned box that contains the result.
    Bounds Transformed(const Matrix& matrix) const {
        // Returns half the size of the result along one axis (0 to 2): the distance from the centre to the
        // farthest corner. For that corner, none of the three terms is negative.
        const float* m = matrix.m;
        const auto extent = [&](int axis) {
            return std::abs(m[axis]) * extents.x + std::abs(m[4 + axis]) * extents.y +
                   std::abs(m[8 + axis]) * extents.z;
        };
        return {matrix.TransformPoint(centre), {extent(0), extent(1), extent(2)}};
    }
};

}  // namespace engine
