#pragma once

#include "content/generators/plaza/Prop.h"

namespace content {

/// Returns the scenery around the town square: the quay, the lake, lit villages on the far shore, and hills
/// in the haze.
Prop LakeAndHills();
/// Returns the lake that headset users see around them while they sign in: they are in its middle, with water
/// on all sides.
Prop OpenLake();
/// Returns the far shore without the lake: hills all around, with villages and a pagoda in the south.
Prop FarShore();

}  // namespace content
