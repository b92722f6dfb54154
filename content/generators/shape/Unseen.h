#pragma once

#include "content/generators/shape/Surface.h"

namespace content {

/// A box that cameras never enter, such as the inside of a house.
struct ClosedBox {
    Vector3 low, high;

    bool Contains(Vector3 p) const {
        return p.x > low.x && p.y > low.y && p.z > low.z && p.x < high.x && p.y < high.y && p.z < high.z;
    }
};

/// Returns the surface without the triangles that no camera can see, because they face the ground or are
/// covered. A triangle can be seen, and can cover others, only from its front.
///
/// `covers` must contain everything that hides something, including `surface` itself. Cameras may be anywhere
/// above the height `lowest`, except in the `closed` boxes.
Surface SeenPart(const Surface& surface, const std::vector<const Surface*>& covers, float lowest,
                 const std::vector<ClosedBox>& closed);

}  // namespace content
