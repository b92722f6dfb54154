#pragma once

#include "content/generators/shape/Surface.h"

namespace content {

/// Bakes ambient occlusion into meshes that don't move: sends `rays` rays from each vertex of `surfaces`, and
/// stores in the alpha of the vertex colour how much of the sky the vertex sees. Everything in `surfaces` and
/// `others` blocks rays, up to `reach` metres away. If `onGround` is true, the ground at height 0 darkens
/// vertices close to it.
void BakeAmbientOcclusion(const std::vector<Surface*>& surfaces, float reach, bool onGround = true,
                          int rays = 32, const std::vector<Surface>& others = {});

}  // namespace content
