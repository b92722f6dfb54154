#pragma once

#include "content/generators/figure/Garment.h"

namespace content {

/// A hat or a pair of glasses. As in clothes, the material "Top" stands for the item's own material.
struct Headwear {
    std::string name;
    std::vector<Piece> pieces;
};
std::vector<Headwear> MakeHeadwear(const Model& model);

/// Splits hair into an upper part, which hats replace, and a lower part, which is always visible. The top of
/// the lower part lies close to the head and reaches up under the upper part or the hat. `hair` is in the
/// figure's space and has bone weights.
std::pair<Surface, Surface> SplitAtHat(const Model& model, const Surface& hair);

}  // namespace content
