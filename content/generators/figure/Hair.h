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

/// The next two functions return all hair styles. The hair is in head space. It is grey, so that its material
/// can make it blond or black.
const std::vector<HairStyle>& FemaleHair();
const std::vector<HairStyle>& MaleHair();

/// Sets the bone weights of hair in the figure's space. Hair that lies on the back stays there when the head
/// turns.
void BindHair(Surface& hair, const Skeleton& skeleton, const BodyMeasures& measures);

}  // namespace content
