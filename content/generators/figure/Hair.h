#pragma once

#include <string>

#include "content/generators/figure/HeadShape.h"

namespace content {

struct HairStyle {
    std::string name;
    Surface (*make)(const HeadShape& head);
};

/// In the head's own space, in shades of grey: a material's colour makes it blond or black.
const std::vector<HairStyle>& FemaleHair();
const std::vector<HairStyle>& MaleHair();

}  // namespace content
