#pragma once

#include "content/generators/figure/Skeleton.h"

namespace content {

/// The undressed body without head and hands, as solids. Clothes are shaped around it.
struct BodyField {
    Field torso, arms, legs, neck;
};
BodyField MakeBodyField(const BodyMeasures& measures);

/// Returns the right hand (x > 0) with its wrist.
Field HandField(const BodyMeasures& measures);

}  // namespace content
