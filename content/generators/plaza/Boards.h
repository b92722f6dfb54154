#pragma once

#include "content/generators/plaza/Prop.h"

namespace content {

// Boards at the fountain, whose front looks towards z < 0. What is on both sides of them is in
// content/assets/Plaza/, in templates of their names.

/// A shop's sign between two posts.
Prop ShopSign();
/// A frame for a page of 1.92 x 1.2 m, with a small roof. The page's middle lies 1.62 m above the ground.
Prop NewsBoard();

/// A frame with the theatre's playbill, 2.56 x 1.44 m, its middle 1.66 m above the ground.
Prop TheatrePoster();

/// A frame for posters that glide past. Its opening is 2.6 x 1.04 m, the middle of it 1.6 m above the ground.
Prop PosterBoard();

}  // namespace content
