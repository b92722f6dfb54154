#pragma once

namespace engine::render {

/// Lets the catalogs load textures, shaders, materials and models.
void RegisterAssetKinds();

}  // namespace engine::render
