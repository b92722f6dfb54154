#pragma once

#include "content/generators/shape/Surface.h"

namespace content {

/// Options for SimplifyByPatches(), which replaces each patch (a group of nearby vertices) by one vertex.
/// `limbs` and `fineness` have an entry for each vertex of the original surface.
struct PatchHints {
    /// For each vertex, the number of the limb that it belongs to. Vertices of different limbs are never
    /// merged. Otherwise, a hand that lies on a knee would grow onto it.
    std::vector<int> limbs;
    /// For each vertex, the level of detail around it: 1 is normal, 2 makes the groups that are merged half
    /// as wide.
    std::vector<float> fineness;
    /// Whether edges between colours stay sharp, which needs a few more vertices. Leave this off if colours
    /// alternate within a patch (a group of vertices that are merged): a mixed colour then looks better.
    bool sharpColours = false;
};

/// Returns a simplified surface for viewing from afar. Divides the vertices into `patches` groups of similar
/// size and replaces each group by one vertex. Layers that lie close together are merged, even if their
/// triangles aren't connected, and no holes open. The surface needs all vertex lists except `coordinates`.
Surface SimplifyByPatches(const Surface& surface, size_t patches, const PatchHints& hints);

}  // namespace content
