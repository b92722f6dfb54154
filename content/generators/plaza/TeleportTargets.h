#pragma once

#include <string>

#include "content/generators/plaza/Square.h"

namespace content {

/// Writes the template "Assets/Arts/Prefabs/Teleport/PlazaTargets.prefab". It contains the places on the town
/// square to which headset users can teleport, and the component that moves the users.
void WriteTeleportTargets(const Square& square, const std::string& assets);

}  // namespace content
