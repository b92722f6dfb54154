#pragma once

#include "content/generators/plaza/Prop.h"

namespace content {

/// Returns the scenery around the town square: the quay, the lake, lit villages on the far shore, and hills
/// in the haze.
Prop LakeAndHills();
/// Returns the lake and its shore as seen from the middle of the lake, with water on all sides.
Prop OpenLake();
/// Returns the far shore without the lake: hills all around, with villages and a pagoda in the south.
Prop FarShore();

}  // namespace content
