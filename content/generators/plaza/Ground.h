#pragma once

#include "content/generators/plaza/Prop.h"

namespace content {

/// Metres that a picture of paving covers.
constexpr float Slabs = 4.8f, Setts = 2.4f;

/// The paving of the square and of the terrace, in the shade of what stands `around` on it.
Prop Ground(const std::vector<Surface>& around);

/// What falls out of the shops' windows onto the paving, on both sides of the square.
Prop ShopLight();

}  // namespace content
