#pragma once

#include "content/generators/plaza/Prop.h"

namespace content {

/// The paving of the square and of the terrace, in the shade of what stands `around` on it.
Prop Ground(const std::vector<Surface>& around);

/// What lies beyond the square: water, shores and hills in the haze.
Prop LakeAndHills();

}  // namespace content
