#pragma once

#include "engine/render/Material.h"

/// Enables alpha blending for a material, using the alpha of its texture. Objects with this material are then
/// drawn after all opaque ones, and without writing depth.
void MakeTransparent(engine::Material& material);
