#pragma once

#include "content/generators/figure/Garment.h"

namespace content {

/// Hats and glasses, in the material "Top", as clothes are.
struct Headwear {
    std::string name;
    std::vector<Piece> pieces;
};
std::vector<Headwear> MakeHeadwear(const Model& model);

/// Hair in two parts, in the figure's space and with bones: what hats take away, and what stays below any of
/// them. Where hats sit the second lies close to the skin, and under the first one's edge.
std::pair<Surface, Surface> PartAtHat(const Model& model, const Surface& hair);

}  // namespace content
