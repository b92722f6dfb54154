#pragma once

#include "content/generators/figure/Garment.h"

namespace content {

/// Makes a long coat with a belt. It is wide enough for everything that is worn under it.
std::vector<Garment> Coat(const Model& model);
/// Makes a backpack. Its straps fit over every top.
std::vector<Garment> Backpack(const Model& model);
/// Makes the skin between neck and shoulders, which shows in wide collars.
Garment NecklineSkin(const Model& model);

}  // namespace content
