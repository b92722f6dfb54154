#pragma once

#include <string>

#include "engine/base/Asset.h"
#include "engine/scene/Scenes.h"

namespace engine::model {

/// A glTF 2.0 file (.glb) as a template: an object for each node with its renderers, and on the root, when
/// the file has clips, an Animator with a state for each.
///
/// Meshes and clips are shared by all copies. A material is the asset "Materials/NAME.mat" by its name
/// in the file; where there is none, a plain one with the file's colour and picture. A clip whose last pose
/// is its first loops. Throws an InvalidArgumentError with a reason for a file that can't be used, whatever
/// its bytes.
Asset<Template> Load(const std::string& bytes, const std::string& key);

}  // namespace engine::model
