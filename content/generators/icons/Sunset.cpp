#include "content/generators/icons/Painter.h"

namespace content {

/// Draws the client's own icon, which is simple enough for a size of 16 pixels.
Drawing Sunset() {
    constexpr Vector2 Sun{0, 0.04f};
    constexpr Colour Gold{1, 0.86f, 0.48f, 1};
    const Shape frame = RoundedRectangle({0, 0}, {0.98f, 0.98f}, 0.40f);
    // The sky in three colours, the sun, and the lake.
    Drawing drawing{
        {frame, {0.50f, 0.38f, 0.66f, 1}, Bevel(0.06f)},
        {Intersection(Disc(Sun, 1.10f), frame), {0.80f, 0.42f, 0.55f, 1}, Flat},
        {Intersection(Disc(Sun, 0.84f), frame), {0.95f, 0.52f, 0.40f, 1}, Flat},
        {Disc(Sun, 0.58f), Gold, Bevel(0.05f)},
        {Intersection(RoundedRectangle({0, -1.12f}, {2, 1}), frame), {0.25f, 0.33f, 0.62f, 1}, Flat}};

    // The sun's reflection on the lake.
    for (const Vector2 rightEnd : {Vector2{0.46f, -0.36f}, {0.24f, -0.66f}})
        drawing.push_back({Stroke({{-rightEnd.x, rightEnd.y}, rightEnd}, 0.14f), Gold, Flat});
    return drawing;
}

}  // namespace content
