#pragma once

#include "content/generators/plaza/Prop.h"

namespace content {

/// Width of the textures "Paving" and "Cobbles" in metres.
constexpr float PavingTextureWidth = 4.8f, CobblesTextureWidth = 2.4f;

/// Returns the paving of the town square and its terrace. The things in `around` stand on the paving and
/// shade it.
Prop Ground(const std::vector<Surface>& around);

/// Returns the light that falls from the shops' windows onto the paving, on both sides of the town square.
Prop ShopLight();

}  // namespace content
