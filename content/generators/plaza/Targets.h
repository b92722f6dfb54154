#pragma once

#include <string>

#include "content/generators/plaza/Square.h"

namespace content {

/// Writes the template "Assets/Arts/Prefabs/Teleport/PlazaTargets.prefab": where a headset's user can land on
/// the square, and what moves the user there.
void WriteTargets(const Square& square, const std::string& assets);

}  // namespace content
