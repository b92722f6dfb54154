#pragma once

#include "content/generators/figure/Garment.h"

namespace content {

/// Something to put on, made of one or more garments that belong together.
struct Wear {
    std::string name;
    std::vector<Garment> garments;
};

/// All clothes that fit a body, and its bare hands. Any top goes with any bottom, except that skirts need a
/// short top ("sweater" or "tee"). Materials: "Skin", "Top", "Bottom", "Shoes", and "Trim" for what stays
/// white.
std::vector<Wear> Wardrobe(const Model& model);

/// The same for those who choose piece by piece: any top goes with any bottom. Also a coat, which hides what
/// is worn at the hips, a backpack, and "neckline", the skin below open collars, in "Face".
std::vector<Wear> MixedWardrobe(const Model& model);

}  // namespace content
