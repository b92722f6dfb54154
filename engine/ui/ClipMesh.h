#pragma once

#include <span>

#include "engine/ui/CanvasMesh.h"

namespace engine::ui {

/// Adds triangles to the mesh, cut off at the edges of `clip`. Their vertices are already in the mesh. The
/// `indices` count from the vertex `first`. Triangles that cross an edge of `clip` get new vertices.
void ClipTriangles(CanvasMesh& mesh, uint32_t first, std::span<const uint32_t> indices,
                   const Rectangle& clip);

}  // namespace engine::ui
