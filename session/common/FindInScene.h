#pragma once

#include <string_view>

#include "engine/scene/SceneObject.h"

namespace Hotfix {

/// Returns the object with this name, active or not, from the scene of the current space. Looks only at the
/// root objects and their children. Returns null if there is none.
engine::Maybe<engine::SceneObject> FindInScene(std::string_view name);

}  // namespace Hotfix
