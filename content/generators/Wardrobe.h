#pragma once

#include <string>
#include <vector>

#include "content/generators/Icons.h"

namespace content {

/// Writes the files from which people are assembled, below `assets`:
/// - "Models/Avatar/Female.glb" and "Male.glb", with bones, animation clips, head and hands,
/// - a model for each item that can be worn, and the materials of these models,
/// - "ModelInfo.json", the list of these models,
/// - the client's table that says which models an item has.
///
/// Returns an icon for each item.
std::vector<Icon> WriteWardrobe(const std::string& assets);

}  // namespace content
