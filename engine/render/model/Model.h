#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "engine/base/Asset.h"
#include "engine/scene/Scenes.h"

// A glTF 2.0 file (.glb) becomes a template (objects that scenes can copy) in two steps: Read(), then
// Build(). The template has an object for each node of the file's scene, with a renderer if the node has a
// mesh. If the file has animations, the root object has an Animator with a state for each of them.
//
// All copies of the template share its meshes and clips. Materials are looked up by their names in the file,
// as assets "Materials/NAME.mat". If there is no such asset, the model gets a plain material with the colour
// and picture from the file. A clip loops if its last pose is the same as its first.

namespace engine::model {

struct ModelData;

/// Reads a model file. This is the slow step, and can run on any thread. Throws an InvalidArgumentError with
/// the reason if the file can't be used. Damaged files do no other harm.
std::shared_ptr<const ModelData> Read(std::string_view bytes);

/// Returns the asset key of a material that a model file names.
inline std::string MaterialKey(const std::string& name) { return "Materials/" + name + ".mat"; }

/// Makes a template from what Read() has returned. `key`: the asset key of the model's file, after which the
/// root object is named. Main thread only.
Asset<Template> Build(const ModelData& data, const std::string& key);

}  // namespace engine::model
