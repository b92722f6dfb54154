#pragma once

#include "content/generators/plaza/Prop.h"

namespace content {

/// A broad-leaved tree about `height` metres high. The same seed gives the same tree.
Prop Tree(const std::string& name, float height, uint32_t seed);
/// A stone trough with a hedge and flowers, `length` metres long, 0.9 m wide, along x.
Prop Planter(const std::string& name, float length, uint32_t seed);

}  // namespace content
