#pragma once

#include "content/generators/shape/Surface.h"

namespace content {

struct SimplifyOptions {
    /// Number of triangles at which Simplify() stops. More are left if the other options require them.
    size_t triangles = 1000;
    /// Returns the greatest length in metres that edges may reach at a position. Joints need short edges to
    /// bend well. If null, there is no limit.
    std::function<float(Vector3)> longestEdge;
    /// Returns how important the exact shape is at a position: 2 makes errors cost twice as much. If null,
    /// the importance is 1 everywhere.
    std::function<float(Vector3)> importance;
    /// Set this if the surface is only the right half of a symmetric shape: vertices at x = 0 then stay
    /// there, so that the mirrored half fits.
    bool isRightHalf = false;
};

/// Reduces the number of triangles while nearly keeping the shape. Open borders stay where they are. Clears
/// all vertex lists except `positions`.
void Simplify(Surface& surface, const SimplifyOptions& options);

}  // namespace content
