#pragma once

#include "content/generators/shape/Surface.h"

namespace content {

/// Returns how visible each triangle of a shape is from outside: 0 if no view shows it, 1 if all views do.
/// There are views from all sides for each of the shape's poses. `poses`: for each pose, the positions of all
/// vertices.
std::vector<float> TriangleVisibility(const std::vector<std::vector<Vector3>>& poses,
                                      const std::vector<uint32_t>& triangles);

}  // namespace content
