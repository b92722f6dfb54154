#pragma once

#include <string>
#include <vector>

#include "content/generators/figure/Skeleton.h"
#include "content/generators/shape/Surface.h"

namespace content {

struct HairStyle {
    std::string name;
    Surface (*make)();
};

/// In the head's own space, in shades of grey: a material's colour makes it blond or black.
const std::vector<HairStyle>& FemaleHair();
const std::vector<HairStyle>& MaleHair();

/// For hair in the figure's space: what lies on the back stays there when the head turns.
void BindHair(Surface& hair, const Skeleton& skeleton, const Build& build);

}  // namespace content
