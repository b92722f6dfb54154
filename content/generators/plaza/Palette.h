#pragma once

#include "engine/base/Vector.h"

namespace content {

using engine::Colour;

// Colours of the things on the town square. If you need another shade of a colour, give it a name here.

// Wood
constexpr Colour Oak{0.62f, 0.44f, 0.29f, 1}, DarkOak{0.50f, 0.34f, 0.22f, 1}, Walnut{0.38f, 0.24f, 0.16f, 1},
    Beech{0.72f, 0.53f, 0.35f, 1}, Bamboo{0.66f, 0.56f, 0.33f, 1}, Timber{0.46f, 0.28f, 0.19f, 1},
    Beam{0.42f, 0.27f, 0.20f, 1}, Lacquer{0.54f, 0.27f, 0.20f, 1}, RedLacquer{0.50f, 0.15f, 0.11f, 1},
    Bark{0.42f, 0.33f, 0.27f, 1};

// Stone and clay
constexpr Colour Stone{0.70f, 0.66f, 0.61f, 1}, Limestone{0.76f, 0.71f, 0.65f, 1},
    Clay{0.66f, 0.37f, 0.25f, 1}, Porcelain{0.95f, 0.94f, 0.91f, 1};

// Metal
constexpr Colour Iron{0.20f, 0.22f, 0.24f, 1}, BlackIron{0.17f, 0.17f, 0.19f, 1},
    Copper{0.40f, 0.56f, 0.52f, 1}, Brass{0.92f, 0.72f, 0.38f, 1};

// Walls and roofs
constexpr Colour Ochre{0.84f, 0.66f, 0.44f, 1}, Coral{0.80f, 0.52f, 0.42f, 1}, Sage{0.64f, 0.68f, 0.58f, 1},
    Cream{0.88f, 0.81f, 0.68f, 1}, Blue{0.52f, 0.62f, 0.70f, 1}, RoseWall{0.82f, 0.64f, 0.58f, 1},
    ChalkWall{0.90f, 0.87f, 0.80f, 1}, HallWall{0.86f, 0.76f, 0.64f, 1}, Trim{0.92f, 0.88f, 0.82f, 1},
    RoofSlate{0.36f, 0.37f, 0.42f, 1}, RoofClay{0.55f, 0.32f, 0.26f, 1}, Umber{0.44f, 0.34f, 0.32f, 1};

// The ground
constexpr Colour Sand{0.78f, 0.75f, 0.66f, 1}, Chalk{0.87f, 0.83f, 0.73f, 1}, Slate{0.46f, 0.45f, 0.47f, 1},
    Rose{0.71f, 0.60f, 0.51f, 1};

// Plants, cloth and paint
constexpr Colour Leaf{0.33f, 0.46f, 0.24f, 1}, Green{0.34f, 0.50f, 0.26f, 1}, Red{0.78f, 0.20f, 0.15f, 1},
    Linen{0.94f, 0.88f, 0.76f, 1}, Ink{0.14f, 0.13f, 0.15f, 1}, Board{0.15f, 0.12f, 0.13f, 1};

// Letters
constexpr Colour Gold{0.97f, 0.82f, 0.50f, 1}, Parchment{0.97f, 0.93f, 0.83f, 1};

// Lights
constexpr Colour WarmGlass{1.0f, 0.90f, 0.70f, 1}, Paper{1.0f, 0.80f, 0.52f, 1}, Lit{1.0f, 0.93f, 0.78f, 1};

}  // namespace content
