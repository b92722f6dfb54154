#pragma once

#include "content/generators/plaza/Prop.h"

namespace content {

// The sign and the notice boards on the town square, without their texts and pictures. Their fronts face
// z < 0. For each board, a template of the same name in content/assets/Plaza/ adds the texts, pages and
// posters on both sides.

/// Returns the sign of the coin shop, between two posts.
Prop ShopSign();
/// Returns a frame for a web page of 1.92 x 1.2 m, with a small roof. The page's middle is 1.62 m above the
/// ground.
Prop NewsBoard();

/// Returns a board with the theatre's playbill on both sides. The playbill is 2.56 x 1.44 m, with its
/// middle 1.66 m above the ground.
Prop TheatrePoster();

/// Returns a frame for a carousel of posters. Its opening is 2.6 x 1.04 m. The opening's middle is 1.6 m
/// above the ground.
Prop PosterBoard();

}  // namespace content
