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

/// An image for widgets: a texture, or part of one. Its borders can keep their size when the sprite is
/// stretched.
struct Sprite {
    std::string name;
    Asset<Texture> texture;
    /// The part of the texture to show, in texels from the lower left. If the width is 0, the whole texture
    /// is shown.
    Rectangle part;
    Vector2 pivot;
    /// Width of the left, lower, right and upper border in texels.
    Vector4 border;
    /// Texels per canvas unit. This determines the natural size of the sprite and the width of its borders.
    float texelsPerUnit = 1;

    /// Returns a sprite that shows the whole texture.
    static Asset<Sprite> Of(Asset<Texture> texture);
    /// Returns a new texture with a copy of the sprite's pixels.
    Asset<Texture> CopyPixels() const;
};
BOOST_DESCRIBE_STRUCT(Sprite, (), (name, texture, part, pivot, border, texelsPerUnit))

/// A vector image: a rounded rectangle, or an icon made of lines. It's rasterised for each size at which it's
/// shown, so its edges are sharp on any screen. Lengths are in canvas units.
struct Shape {
    /// Radius of the corners. It's limited to half the shorter side, so a large radius makes a pill or a
    /// disc.
    float radius = 0;
    /// Width of the outline, which lies inside the edge. 0 fills the rectangle instead.
    float line = 0;
    /// Distance over which the edge is blurred, both inwards and outwards; for shadows.
    float blur = 0;
    /// Drawing commands of an icon; empty for a rounded rectangle. The icon is a square of 24 units, with
    /// (0, 0) at the upper left. "M x y" moves the pen, "L x y" draws a line, "O x y r" a circle, and
    /// "D x y r" a disc. `line` is the width of the lines, in the same units.
    std::string icon;

    bool operator==(const Shape&) const = default;
};

/// Rasterises an icon with `side` by `side` pixels. `coverage` gets values from 0 to 255, rows from top to
/// bottom.
void DrawIcon(const Shape& shape, int side, uint8_t* coverage);
/// Rasterises the lower left corner of a rounded rectangle, including the blur around it, with `side` by
/// `side` pixels. The caller mirrors it for the other corners. `scale` is in pixels per unit.
void DrawCorner(const Shape& shape, float radius, float scale, int side, uint8_t* coverage);

}  // namespace engine::ui
