#pragma once

#include "engine/base/Asset.h"
#include "engine/render/Mesh.h"

/// Plain solids for markers, one metre wide around the origin.
namespace engine::shapes {

Asset<Mesh> Ball();
Asset<Mesh> Cube();
/// Upright, seen from behind: whoever looks along z sees it.
Asset<Mesh> Square();

}  // namespace engine::shapes
