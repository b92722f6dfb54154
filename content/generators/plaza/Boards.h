#pragma once

#include "content/generators/plaza/Prop.h"

namespace content {

// Boards at the fountain, seen from z < 0. What is on them is in content/assets/Plaza/, in templates of their
// names.

/// A shop's sign between two posts.
Prop ShopSign();
/// A frame for a page of 1.92 x 1.2 m, with a small roof. The page's middle lies 1.62 m above the ground.
Prop NewsBoard();

}  // namespace content
