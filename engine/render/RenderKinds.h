#pragma once

namespace engine::render {

/// Registers the asset kinds "texture", "shader", "material" and "model", so that files of these kinds can be
/// loaded.
void RegisterAssetKinds();

}  // namespace engine::render
