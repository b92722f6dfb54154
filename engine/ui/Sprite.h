#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "engine/base/Asset.h"
#include "engine/base/Describe.h"
#include "engine/base/Vector.h"

namespace engine {
class Texture;
}

namespace engine::ui {

/// A picture for images and controls: a part of a texture, whose borders may keep their size when it is
/// stretched.
struct Sprite {
    std::string name;
    Asset<Texture> texture;
    /// In texels from the lower left; no width means the whole texture.
    Rectangle part;
    Vector2 pivot;
    /// Left, lower, right and upper border in texels.
    Vector4 border;
    /// Texels that make one unit on the canvas, for borders and natural size.
    float texelsPerUnit = 1;

    static Asset<Sprite> Of(Asset<Texture> texture);
    /// A texture of its own with the sprite's pixels.
    Asset<Texture> CopyPixels() const;
};
BOOST_DESCRIBE_STRUCT(Sprite, (), (name, texture, part, pivot, border, texelsPerUnit))

/// A picture that is drawn anew for every size, so that its edges are sharp on any screen: a rounded
/// rectangle, or an icon of lines. Lengths are in units of the canvas.
struct Shape {
    /// Of the corners; never more than half the shorter side, so a large one makes a pill or a disc.
    float radius = 0;
    /// Width of a line along the inside of the edge; 0 fills the rectangle.
    float line = 0;
    /// Softens the edge over this distance to both sides, for shadows.
    float blur = 0;
    /// An icon in a square of 24 units, upper left 0, 0: "M x y" sets the pen, "L x y" draws a line, "O x y
    /// r" a circle, "D x y r" a disc. `line` is the width of its strokes.
    std::string icon;

    bool operator==(const Shape&) const = default;
};

/// Coverage of one shape, rows from the top.
void DrawIcon(const Shape& shape, int side, uint8_t* coverage);
/// The lower left quarter of a rounded rectangle with everything around it that the blur reaches, `side`
/// pixels square, mirrored by whoever shows it; `scale` is pixels to a unit.
void DrawCorner(const Shape& shape, float radius, float scale, int side, uint8_t* coverage);

}  // namespace engine::ui
