#pragma once

#include "content/generators/shape/Surface.h"

namespace content {

/// An oval cross-section of a body. `side` and `up`: its half axes. The cross-sections of a body must follow
/// each other in the direction Cross(side, up), or its triangles face inwards.
struct CrossSection {
    Vector3 centre, side, up;
};

/// Returns a closed, smooth body through oval cross-sections. Texture coordinates: x runs around the body, y
/// from the first cross-section (0) to the last (1).
Surface Sweep(const std::vector<CrossSection>& sections, int sides);

/// Returns a smooth arch through the upper halves of the cross-sections, for things that lie on a surface. It
/// is open below. Texture coordinates: x runs from one edge (0) to the other (1), y from the first
/// cross-section (0) to the last (1).
Surface SweepUpperHalf(const std::vector<CrossSection>& sections, int pieces);

/// Returns a smooth curve through all points, with `between` new points in each gap.
std::vector<Vector3> CurveThrough(const std::vector<Vector3>& points, int between);

/// Returns cross-sections along a path. `halfSize` returns half the width and half the height at a position
/// along the path, from 0 (its start) to 1 (its end). `upAt` returns which way is up at a point.
std::vector<CrossSection> SectionsAlong(const std::vector<Vector3>& path,
                                        const std::function<Vector2(float)>& halfSize,
                                        const std::function<Vector3(Vector3)>& upAt);

}  // namespace content
