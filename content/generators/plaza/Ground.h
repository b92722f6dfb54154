#pragma once

#include "content/generators/plaza/Prop.h"

namespace content {

/// The paving of the square and of the terrace, in the shade of what stands `around` on it.
Prop Ground(const std::vector<Surface>& around);

/// What falls out of the shops' windows onto the paving, on both sides of the square.
Prop ShopLight();

}  // namespace content
