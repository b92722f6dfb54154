#include "engine/ui/widgets/Portrait.h"

#include <algorithm>
#include <cmath>

#include "engine/render/Texture.h"

namespace engine::ui {

namespace {

/// Returns the colour of one pixel of a scaled picture: the average of `samples` by `samples` points of the
/// texture. `step` is the distance between these points in texels, `corner` where the pixel in column 0 and
/// row 0 begins. Transparent points don't influence the colour, only the opacity.
Colour AverageColour(const Texture& texture, Vector2 corner, float step, int samples, int column, int row) {
    Colour sum = Colour::Clear();
    for (int i = 0; i < samples * samples; ++i) {
        // Count the points from `corner`, and use the middle of each.
        const float pointX = static_cast<float>(column * samples + i % samples) + 0.5f;
        const float pointY = static_cast<float>(row * samples + i / samples) + 0.5f;
        const Colour sample = texture.GetPixel(static_cast<int>(corner.x + pointX * step),
                                               static_cast<int>(corner.y + pointY * step));
        sum = {sum.r + sample.r * sample.a, sum.g + sample.g * sample.a, sum.b + sample.b * sample.a,
               sum.a + sample.a};
    }
    const float opacity = std::max(sum.a, 1e-4f);  // never divide by 0
    return {sum.r / opacity, sum.g / opacity, sum.b / opacity, sum.a / static_cast<float>(samples * samples)};
}

/// Draws the largest square from the middle of the picture, scaled to `side` pixels and cut to a disc with a
/// soft edge.
void DrawRound(const Sprite& picture, int side, std::span<Colour> pixels) {
    const Texture& texture = *picture.texture;
    const Rectangle whole{0, 0, static_cast<float>(texture.Width()), static_cast<float>(texture.Height())};
    const Rectangle part = picture.part.width > 0 ? picture.part : whole;
    const float length = std::min(part.width, part.height);
    const Vector2 corner = part.Centre() - Vector2{length / 2, length / 2};
    // Up to 4 by 4 samples per pixel are enough to prevent noise in faces.
    const int samples = std::clamp(static_cast<int>(std::ceil(length / static_cast<float>(side))), 1, 4);
    const float step = length / static_cast<float>(side * samples);
    const float radius = static_cast<float>(side) / 2;

    for (int row = 0; row < side; ++row) {
        for (int column = 0; column < side; ++column) {
            Colour& pixel = pixels[static_cast<size_t>(row * side + column)];
            pixel = AverageColour(texture, corner, step, samples, column, row);

            const Vector2 place{static_cast<float>(column) + 0.5f, static_cast<float>(row) + 0.5f};
            const float distanceToCentre = (place - Vector2{radius, radius}).Length();
            pixel.a *= Clamp01(radius - distanceToCentre);
        }
    }
}

}  // namespace

void Portrait::SetSprite(Asset<engine::ui::Sprite> value) {
    if (sprite == value) return;
    // Release the old image in the atlas first. Its key is the old sprite's address, and a later sprite may
    // get the same address.
    m_cell = nullptr;
    sprite = std::move(value);
    InvalidateMesh();
}

/// Returns the highest resolution at which to rasterise the picture on a World canvas, in pixels per unit.
float Portrait::MaxPixelDensity() const {
    const Vector2 size = Rectangle().Size();
    return LargestPicture / std::max(std::min(size.x, size.y), 1.0f);
}

void Portrait::BuildMesh(VertexBuilder& builder) {
    SetSnapping(true);  // keeps the picture sharp, by aligning it with the screen's pixels
    const Vector2 size = Rectangle().Size();
    const float diameter = std::min(size.x, size.y);
    const int side = static_cast<int>(std::lround(diameter * PixelDensity()));
    if (!sprite || !sprite->texture || side <= 0) return;

    // The key combines the sprite's address with the size. The address is enough to identify the sprite:
    // while any portrait shows it, no other sprite can have the same address.
    const uint64_t key = reinterpret_cast<uintptr_t>(sprite.Get()) << 12 ^ static_cast<uint64_t>(side);
    m_cell = Atlas::Shared().ColourPicture(
        key, side, side, [&](std::span<engine::Colour> pixels) { DrawRound(*sprite, side, pixels); });

    const Vector2 centre = Rectangle().Rect().Centre();
    builder.AddQuad({centre.x - diameter / 2, centre.y - diameter / 2, diameter, diameter},
                    PackColour(Colour()), m_cell->Rectangle());
}

}  // namespace engine::ui
