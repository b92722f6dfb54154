#pragma once

#include <string_view>

#include "engine/scene/SceneObject.h"

namespace Hotfix {

/// At the top of the present space or right below, by name; also what is switched off.
engine::Maybe<engine::SceneObject> FindInScene(std::string_view name);

}  // namespace Hotfix
