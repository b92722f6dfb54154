#pragma once

#include <vector>

#include "content/generators/gltf/GltfFile.h"

namespace content {

/// Head and shoulders of a figure on a disc of colour, clear around it. The first of `parts` is the face: it
/// smiles.
///
/// `side` times `side` pixels, row 0 at the bottom.
std::vector<Colour> DrawPortrait(std::vector<MeshPart> parts, Colour ground, int side);

/// Something by itself, as large as the picture allows, clear around it; seen from `turn` degrees beside its
/// front and `up` degrees above it.
std::vector<Colour> DrawThing(std::vector<MeshPart> parts, float turn, float up, int side);

}  // namespace content
