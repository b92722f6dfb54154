#pragma once

#include <functional>
#include <vector>

#include "content/generators/figure/HeadShape.h"

namespace content {

/// A bone that shapes a face: no clip turns it. Places are in the head's own space, those of a pair on the
/// side x > 0.
struct FaceBone {
    const char* name;  // of a pair without its side
    const char* parent;
    bool pair;
    Vector3 joint;
    /// How much of what its parent holds at a place it takes over, 0 to 1. Where several take from one
    /// parent, the first in the list comes first.
    std::function<float(Vector3)> share;
};

/// Parents first. "head01" holds the whole head with all that sits on it.
///
/// Lids and their corners turn round the middle of the eyeball, so they slide over it. Lips are held by their
/// outline; the line between them belongs to the whole mouth, as the teeth do.
std::vector<FaceBone> FaceBones(const HeadShape& shape);

}  // namespace content
