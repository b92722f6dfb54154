#pragma once

#include "engine/base/Vector.h"

namespace content {

using engine::Colour;

// Colours of the theatre's parts in daylight. If you need another shade of a colour, give it a name here.

constexpr Colour Oak{0.60f, 0.42f, 0.28f, 1}, Lacquer{0.62f, 0.22f, 0.16f, 1}, Board{0.10f, 0.08f, 0.09f, 1},
    Stone{0.70f, 0.66f, 0.62f, 1}, Tiles{0.26f, 0.36f, 0.40f, 1}, Iron{0.18f, 0.18f, 0.20f, 1},
    Bronze{0.80f, 0.58f, 0.30f, 1}, Gold{0.96f, 0.76f, 0.42f, 1}, Sand{0.80f, 0.74f, 0.64f, 1},
    Grass{0.34f, 0.44f, 0.24f, 1};

// The playbill
constexpr Colour Gilt{1.0f, 0.84f, 0.56f, 1}, Ivory{0.99f, 0.95f, 0.86f, 1};

}  // namespace content
