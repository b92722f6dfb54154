#pragma once

#include "engine/base/Asset.h"
#include "engine/render/Mesh.h"

/// Simple meshes for markers, one metre wide and centred on the origin.
namespace engine::shapes {

Asset<Mesh> Ball();
Asset<Mesh> Cube();
/// Returns an upright square, one metre wide, that is visible when looking along the z axis.
Asset<Mesh> Square();

}  // namespace engine::shapes
