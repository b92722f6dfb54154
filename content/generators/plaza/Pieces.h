#pragma once

#include "content/generators/plaza/Prop.h"

namespace content {

// Small things that nobody sees from afar, so that they come when somebody is near.

/// A tea pot, plates and cake for a café table; its foot is the table's top.
Prop TeaForTwo();
/// Three pots of different sizes, as they stand beside a door.
Prop DoorPots(uint32_t seed);
/// A rowing boat along z, its water line at the origin.
Prop RowingBoat(const std::string& name, Colour paint);

}  // namespace content
