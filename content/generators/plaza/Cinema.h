#pragma once

#include "content/generators/plaza/Prop.h"

namespace content {

// The open-air cinema at the lake. What its screen shows comes with the space's description.

/// The screen's picture: its size, and the height of its middle.
constexpr float ScreenWidth = 5.76f, ScreenHeight = 3.24f, ScreenMiddle = 2.72f;
/// A gate of old beams with a small roof. The picture lies before it, at z = 0, and is seen from z < 0.
Prop ScreenGate();
/// A folding chair with a seat of cloth. Looks towards z > 0.
Prop FoldingChair(const std::string& name, Colour cloth);
/// A bamboo pole with a lantern, 3 m high.
Prop LanternPost();
constexpr float LanternPostHeight = 2.95f;

}  // namespace content
