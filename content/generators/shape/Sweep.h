#pragma once

#include "content/generators/shape/Surface.h"

namespace content {

/// One cross-section of a sweep: `side` and `up` are its half axes. With up and side as they are here, the
/// sweep has to run along Cross(side, up).
struct Rib {
    Vector3 centre, side, up;
};

/// A closed body through oval cross-sections, smooth all over. Texture coordinates give the place: x around,
/// y from the first rib (0) to the last (1).
Surface Sweep(const std::vector<Rib>& ribs, int sides);

/// The upper half of a sweep, open below: for what lies on something. With coordinates as above.
Surface Cover(const std::vector<Rib>& ribs, int pieces);

/// A smooth curve through points, `between` new points for each gap.
std::vector<Vector3> Curve(const std::vector<Vector3>& points, int between);

/// Ribs along a path: half as wide and high as told at each place (0 to 1); `normal` says which way is up.
std::vector<Rib> Ribbon(const std::vector<Vector3>& path, const std::function<Vector2(float)>& halfSize,
                        const std::function<Vector3(Vector3)>& normal);

}  // namespace content
