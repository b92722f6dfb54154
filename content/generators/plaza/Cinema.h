#pragma once

#include "content/generators/plaza/Prop.h"

namespace content {

// The open-air cinema at the lake, without its screen: that is the component "cinema-screen", which the
// server places there.

/// Width and height of the screen, and height of its middle above the ground, in metres.
constexpr float ScreenWidth = 5.76f, ScreenHeight = 3.24f, ScreenMiddle = 2.72f;
/// Returns the gate that frames the screen: old beams with a small roof. The screen is in front of the gate,
/// at z = 0, and faces z < 0.
Prop ScreenGate();
/// Returns a folding chair with a cloth seat. People on it look towards z > 0.
Prop FoldingChair(const std::string& name, Colour cloth);
/// Returns a bamboo pole with a lantern, 3 m high.
Prop LanternPost();
constexpr float LanternPostHeight = 2.95f;

}  // namespace content
