#pragma once

#include "content/generators/figure/Skeleton.h"

namespace content {

/// The undressed body without head and hands: what clothes lie on.
struct BodyField {
    Field torso, arms, legs, neck;
};
BodyField MakeBody(const Build& build);

/// The hand on the side x > 0, wrist included.
Field HandField(const Build& build);

}  // namespace content
