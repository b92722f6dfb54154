#pragma once

#include "content/generators/figure/Garment.h"

namespace content {

/// Hats and glasses. Their own material is "Top", as that of clothes; what shows of the hair below a hat
/// belongs to it and replaces the whole hair.
struct Headwear {
    std::string name;
    std::vector<Piece> pieces;
};

/// `hair` is a short style in the figure's space, with bones.
std::vector<Headwear> MakeHeadwear(const Model& model, const Surface& hair);

}  // namespace content
