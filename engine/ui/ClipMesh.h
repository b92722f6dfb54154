#pragma once

#include <span>

#include "engine/ui/CanvasMesh.h"

namespace engine::ui {

/// Adds triangles over the mesh's vertices from `first` on, cut to the rectangle. What lies wholly inside is
/// taken as it is; a cut one brings vertices of its own.
void ClipTriangles(CanvasMesh& mesh, uint32_t first, std::span<const uint32_t> indices,
                   const Rectangle& clip);

}  // namespace engine::ui
