#pragma once

#include <string>
#include <vector>

#include "content/generators/shape/Surface.h"

namespace content {

struct HairStyle {
    std::string name;
    Surface (*make)();
};

/// In the head's own space, in shades of grey: a material's colour makes it blond or black.
const std::vector<HairStyle>& FemaleHair();
const std::vector<HairStyle>& MaleHair();

}  // namespace content
