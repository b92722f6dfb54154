#pragma once

#include "content/generators/figure/Garment.h"

namespace content {

/// Something to put on, made of one or more garments that belong together.
struct Wear {
    std::string name;
    std::vector<Garment> garments;
};

/// All that fits a body, and its own hands and "neckline", the skin below open collars, in "Face". Any top
/// goes with any bottom. Materials: "Skin", "Top", "Bottom", "Shoes", "Trim" for what stays white, and
/// "Shirt" for what shows of another top below this one.
std::vector<Wear> Wardrobe(const Model& model);

}  // namespace content
