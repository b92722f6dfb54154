#pragma once

#include "content/generators/figure/Garment.h"

namespace content {

/// An item of clothing, made of one or more garments that belong together.
struct ClothingItem {
    std::string name;
    std::vector<Garment> garments;
};

/// Returns all clothes for a body, and two parts of its skin: "hands", and "neckline" for open collars. Every
/// top can be worn with every bottom.
///
/// The garments have these materials:
/// - "Top", "Bottom" and "Shoes" for the item's own cloth or leather,
/// - "Trim" for parts that stay white,
/// - "Shirt" for the visible part of the top under a jacket or coat,
/// - "Skin" for bare skin, but "Face" in the neckline.
std::vector<ClothingItem> Wardrobe(const Model& model);

}  // namespace content
