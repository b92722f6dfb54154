#pragma once

#include "content/generators/plaza/Prop.h"

namespace content {

/// What lies beyond the square: the quay, water, lit villages on the other shore and hills in the haze.
Prop LakeAndHills();
/// The same with water on all sides, for whoever stands in its middle.
Prop OpenLake();
/// Of that only hills all around and what is on the southern ones.
Prop FarShore();

}  // namespace content
