#pragma once

#include "content/generators/shape/Surface.h"

namespace content {

/// Room that no eye ever enters, such as the inside of a house.
struct ClosedBox {
    Vector3 low, high;

    bool Contains(Vector3 p) const {
        return p.x > low.x && p.y > low.y && p.z > low.z && p.x < high.x && p.y < high.y && p.z < high.z;
    }
};

/// What is left of a surface without the triangles that nobody sees, since they look at the ground or are
/// covered. Only fronts are seen, and only fronts cover.
///
/// `covers` is all that hides something, the surface itself among it. Eyes are somewhere above `lowest`,
/// outside of what is closed.
Surface SeenPart(const Surface& surface, const std::vector<const Surface*>& covers, float lowest,
                 const std::vector<ClosedBox>& closed);

}  // namespace content
