#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "engine/base/Asset.h"
#include "engine/scene/Scenes.h"

// A glTF 2.0 file (.glb) becomes a template in two steps: an object for each node with its renderers, and on
// the root, when the file has clips, an Animator with a state for each.
//
// Meshes and clips are shared by all copies. A material is the asset "Materials/NAME.mat" by its name in the
// file; where there is none, a plain one with the file's colour and picture. A clip whose last pose is its
// first loops.

namespace engine::model {

struct Parts;

/// All that takes time, on any thread. Throws an InvalidArgumentError with a reason for a file that can't be
/// used, whatever its bytes.
std::shared_ptr<const Parts> Read(std::string_view bytes);

/// The shipped material that a model asks for.
inline std::string MaterialKey(const std::string& name) { return "Materials/" + name + ".mat"; }

/// Puts the parts together. Main thread only.
Asset<Template> Build(const Parts& parts, const std::string& key);

}  // namespace engine::model
