#pragma once

#include <vector>

#include "content/generators/gltf/GltfFile.h"

namespace content {

/// Draws head and shoulders of a figure in front of a disc in the colour `background`. The rest of the
/// picture is transparent. The first of `parts` must be the face, which gets a smile.
///
/// Returns `size` times `size` pixels, the bottom row first.
std::vector<Colour> DrawPortrait(std::vector<MeshPart> parts, Colour background, int size);

/// Draws an object on a transparent background, as large as the picture allows. The camera is `turn` degrees
/// to the side of the object's front and `up` degrees above it. Returns `size` times `size` pixels, the
/// bottom row first.
std::vector<Colour> DrawObject(std::vector<MeshPart> parts, float turn, float up, int size);

}  // namespace content
