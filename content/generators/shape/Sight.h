#pragma once

#include "content/generators/shape/Surface.h"

namespace content {

/// Looks at a shape from all around, in each of its poses, and tells for every triangle what share of these
/// looks met it; 0 for what nobody can see from outside. Each pose has a place for every vertex.
std::vector<float> LookAround(const std::vector<std::vector<Vector3>>& poses,
                              const std::vector<uint32_t>& triangles);

}  // namespace content
