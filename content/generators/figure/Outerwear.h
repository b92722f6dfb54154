#pragma once

#include "content/generators/figure/Garment.h"

namespace content {

/// Long, with a belt; wide enough for whatever is worn below.
std::vector<Garment> Coat(const Model& model);
/// A bag on the back, and its straps, which lie on any top.
std::vector<Garment> Backpack(const Model& model);
/// The skin between neck and shoulders that shows in wide collars.
Garment Neckline(const Model& model);

}  // namespace content
