#pragma once

#include "content/generators/shape/Surface.h"

namespace content {

/// What is known of each vertex when a surface is divided into patches.
struct PatchHints {
    /// Patches hold vertices of one limb only: a hand that lies on a knee doesn't grow onto it.
    std::vector<int> limbs;
    /// How many times as fine as usual the patches are here.
    std::vector<float> fineness;
    /// Edges between colours stay sharp, for some vertices more. Where they are finer than patches, it looks
    /// better to mix the colours.
    bool sharpColours = false;
};

/// The surface as it looks from afar: even patches take the old vertices' places, so many of them. What lies
/// close together becomes one, however it was sewn, and no holes open. Needs all lists but coordinates.
Surface MakePatches(const Surface& surface, size_t patches, const PatchHints& hints);

}  // namespace content
