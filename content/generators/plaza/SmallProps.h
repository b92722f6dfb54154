#pragma once

#include "content/generators/plaza/Prop.h"

namespace content {

// Small props that can't be seen from far away. The client loads them only while the user is near.

/// Returns a tea pot, and plates with cake, for a café table. The origin is on the table's top.
Prop TeaForTwo();
/// Returns three flower pots of different sizes, to stand beside a door.
Prop DoorPots(uint32_t seed);
/// Returns a rowing boat that lies along z, with its water line at y = 0.
Prop RowingBoat(const std::string& name, Colour paint);

}  // namespace content
