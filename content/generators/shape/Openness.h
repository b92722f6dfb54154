#pragma once

#include "content/generators/shape/Surface.h"

namespace content {

/// Sends rays from the vertices of things that stand still, and writes into their colours' alpha how much of
/// the sky each sees. Everything given shades everything else; so does the ground at height 0 when
/// `onGround`. What is further away than `reach` metres doesn't count.
void BakeOpenness(const std::vector<Surface*>& surfaces, float reach, bool onGround = true, int rays = 32,
                  const std::vector<Surface>& others = {});

}  // namespace content
