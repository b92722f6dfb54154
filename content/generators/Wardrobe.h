#pragma once

#include <string>
#include <vector>

#include "content/generators/Icons.h"

namespace content {

/// Makes what figures are put together from: "Models/Avatar/Female.glb" and "Male.glb" with bones, clips,
/// head and hands, and everything to wear as a model of its own, with its materials. "ModelInfo.json" lists
/// what there is to wear, and the table of models which item is which. Gives a picture of each item.
std::vector<Icon> WriteWardrobe(const std::string& assets);

}  // namespace content
