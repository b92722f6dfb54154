#pragma once

#include "content/generators/plaza/Prop.h"

namespace content {

/// Returns a broad-leaved tree, about `height` metres high. The same seed gives the same tree.
Prop Tree(const std::string& name, float height, uint32_t seed);
/// Returns a stone trough with a hedge and flowers. It is `length` metres long along x, and 0.9 m wide.
Prop Planter(const std::string& name, float length, uint32_t seed);

}  // namespace content
