#include "engine/ui/widgets/Image.h"

#include <algorithm>
#include <cmath>

#include "engine/render/Texture.h"
#include "engine/ui/Atlas.h"
#include "engine/ui/ClipMesh.h"
#include "engine/ui/layout/Layout.h"

namespace engine::ui {

namespace {

/// An image cut into three pieces along one axis. `edges`: where the pieces begin and end in the widget's
/// rectangle. `textureFrom` and `textureTo`: texture coordinates at which each piece begins and ends.
struct Pieces {
    float edges[4], textureFrom[3], textureTo[3];
};

/// Adds the nine pieces of an image as quads. Pieces that have no space are left out, and so is the one in
/// the middle if `withCentre` is false.
void AddPieces(VertexBuilder& builder, const Pieces& x, const Pieces& y, uint32_t colour, bool withCentre) {
    for (int row = 0; row < 3; ++row) {
        for (int column = 0; column < 3; ++column) {
            const bool isCentre = row == 1 && column == 1;
            if (isCentre && !withCentre) continue;
            const Rectangle place{x.edges[column], y.edges[row], x.edges[column + 1] - x.edges[column],
                                  y.edges[row + 1] - y.edges[row]};
            if (place.width <= 0 || place.height <= 0) continue;
            const Rectangle partOfTexture{x.textureFrom[column], y.textureFrom[row],
                                          x.textureTo[column] - x.textureFrom[column],
                                          y.textureTo[row] - y.textureFrom[row]};
            builder.AddQuad(place, colour, partOfTexture);
        }
    }
}

/// Cuts a sprite with borders into three pieces along one axis. The borders keep their size, and the piece
/// between them is stretched.
struct SlicedAxis {
    /// Where the widget's rectangle begins and how long it is, in units.
    float start, length;
    /// Sizes of the borders at the left and right, or at the bottom and top, in texels.
    float firstBorder, lastBorder;
    /// Where the sprite begins in its texture, how long it is, and how long the whole texture is, in texels.
    float spriteStart, spriteLength, textureLength;

    /// Returns where each piece lies in the widget, and which part of the texture it shows.
    Pieces Cut(float texelsPerUnit) const {
        // If there isn't enough space for both borders, shrink them in proportion.
        const float borders = (firstBorder + lastBorder) / texelsPerUnit;
        const float shrink = borders > length && borders > 0 ? length / borders : 1;
        const float firstLength = firstBorder / texelsPerUnit * shrink;
        const float lastLength = lastBorder / texelsPerUnit * shrink;

        // Texture coordinates of the inner edges of both borders.
        const float firstEnd = (spriteStart + firstBorder) / textureLength;
        const float lastStart = (spriteStart + spriteLength - lastBorder) / textureLength;
        return {.edges = {start, start + firstLength, start + length - lastLength, start + length},
                .textureFrom = {spriteStart / textureLength, firstEnd, lastStart},
                .textureTo = {firstEnd, lastStart, (spriteStart + spriteLength) / textureLength}};
    }
};

/// Number of innermost rows and columns of a corner's image that are stretched to fill the space between the
/// corners. There must be two: on World canvases, texture filtering also reads the neighbouring texels, which
/// would otherwise belong to the next image in the atlas.
constexpr int StretchedTexels = 2;

/// Covers one axis of a rounded rectangle with three pieces: the image of a corner, a stretched part of it,
/// and the same corner mirrored. `start` and `length` of the rectangle are in units. `imageStart` and
/// `imageSide`, the position and size of the corner's image in the atlas, are in texels.
Pieces MirrorCorner(float start, float length, float imageStart, int imageSide, float texelsPerUnit) {
    // If the rectangle is too small for two whole corners, each gets half of it.
    const float cornerLength =
        std::min(static_cast<float>(imageSide - StretchedTexels) / texelsPerUnit, length / 2);
    const float cornerEnd = imageStart + cornerLength * texelsPerUnit;
    // The piece in between shows a single point of the image, in the middle of the stretched texels.
    const float stretchedPoint = imageStart + static_cast<float>(imageSide) - StretchedTexels / 2.0f;
    // The texture coordinates of the last piece run backwards, which mirrors it.
    return {.edges = {start, start + cornerLength, start + length - cornerLength, start + length},
            .textureFrom = {imageStart, stretchedPoint, cornerEnd},
            .textureTo = {cornerEnd, stretchedPoint, imageStart}};
}

/// The lowest two bits of the `kind` in an AtlasKey().
enum PictureKind : uint64_t { CornerPicture = 1, IconPicture = 2 };

/// Returns the key of an image in the atlas that depends on up to three lengths, which are rounded to
/// eighths. `kind` has up to 16 bits and distinguishes images with the same lengths.
uint64_t AtlasKey(float a, float b, float c, uint64_t kind) {
    const auto toBits = [](float value) { return static_cast<uint64_t>(std::lround(value * 8)) & 0xFFFF; };
    return toBits(a) | toBits(b) << 16 | toBits(c) << 32 | kind << 48;
}

/// Returns the part of its texture that a sprite shows, in texels. Without a part, that's the whole texture.
Rectangle ShownPart(const Sprite& sprite) {
    const bool hasPart = sprite.part.width > 0;
    if (hasPart) return sprite.part;
    return {0, 0, static_cast<float>(sprite.texture->Width()), static_cast<float>(sprite.texture->Height())};
}

/// Shortens a rectangle along one axis to `share` of its length. Its left and lower edges stay in place.
void ShortenToShare(Rectangle& rect, Axis axis, float share) {
    float& length = axis == Axis::Horizontal ? rect.width : rect.height;
    length *= share;
}

}  // namespace

void Image::SetSprite(Asset<engine::ui::Sprite> value) {
    if (sprite == value) return;
    sprite = std::move(value);
    InvalidateMesh();
    // The sprite determines the size that the image wants; see MeasureSize().
    if (ActiveAndEnabled()) Layout::Invalidate(Rectangle());
}

void Image::SetStateSprite(Asset<engine::ui::Sprite> value) {
    if (m_stateSprite == value) return;
    m_stateSprite = std::move(value);
    InvalidateMesh();
}

void Image::SetShape(std::string name) {
    if (shape == name) return;
    shape = std::move(name);
    InvalidateMesh();
}

void Image::SetImageType(ImageType value) {
    if (type == value) return;
    type = value;
    InvalidateMesh();
}

void Image::SetFillAmount(float amount) {
    amount = Clamp01(amount);
    if (fillAmount == amount) return;
    fillAmount = amount;
    InvalidateMesh();
}

/// Returns the natural size of the sprite. Without a sprite, the image has no preference, which is -1.
SizeHint Image::MeasureSize(Axis axis) {
    if (!sprite || !sprite->texture) return {};
    const engine::Rectangle part = ShownPart(*sprite);
    const float texels = axis == Axis::Horizontal ? part.width : part.height;
    return {.min = -1, .preferred = texels / sprite->texelsPerUnit, .flexible = -1};
}

/// Returns the highest resolution at which to rasterise the shape on a World canvas, in pixels per unit. This
/// keeps its image in the atlas small, however near the camera is.
float Image::MaxPixelDensity() const {
    const engine::ui::Shape* themeShape = shape.empty() ? nullptr : Theme::Current().FindShape(shape);
    if (!themeShape) return CanvasRenderer::MaxPixelDensity();

    // An icon is a square, which is rasterised as a whole. Of a rounded rectangle, it's only one corner.
    const Vector2 size = Rectangle().Size();
    const float shorterSide = std::min(size.x, size.y);
    const float rasterisedLength = themeShape->icon.empty()
                                       ? std::min(themeShape->radius, shorterSide / 2) + themeShape->blur
                                       : shorterSide;
    return LargestPicture / std::max(rasterisedLength, 1.0f);
}

/// Returns the part of the image's rectangle that FillAmount() shows. Its edges lie on whole pixels, so that
/// they're sharp.
engine::Rectangle Image::FilledRectangle() {
    engine::Rectangle rect = Rectangle().Rect();
    ShortenToShare(rect, fillAxis, fillAmount);

    const float pixelsPerUnit = PixelDensity();
    const auto snap = [&](float value) { return std::round(value * pixelsPerUnit) / pixelsPerUnit; };
    const float x = snap(rect.x), y = snap(rect.y);
    return {x, y, snap(rect.Right()) - x, snap(rect.Top()) - y};
}

void Image::BuildMesh(VertexBuilder& builder) {
    const engine::ui::Shape* themeShape = shape.empty() ? nullptr : Theme::Current().FindShape(shape);
    const bool showsSprite = !UsesAtlas();
    SetSnapping(!showsSprite);  // keeps shapes sharp, by aligning them with the screen's pixels
    SetTexture(showsSprite ? ShownSprite()->texture : nullptr);

    if (showsSprite)
        FillSprite(builder, *ShownSprite());
    else if (!themeShape)
        FillPlain(builder);
    else if (themeShape->icon.empty())
        FillShape(builder, *themeShape);
    else
        FillIcon(builder, *themeShape);

    // Only sprites are cut off at `fillAmount`. FillPlain() and FillShape() have drawn a shorter rectangle
    // instead, so that a bar with round ends keeps both ends. Icons are always shown as a whole.
    if (!showsSprite || fillAmount >= 1) return;

    engine::Rectangle shownPart = Rectangle().Rect();
    ShortenToShare(shownPart, fillAxis, fillAmount);
    const std::vector<uint32_t> allTriangles = std::move(builder.Mesh().indices);
    builder.Mesh().indices.clear();
    ClipTriangles(builder.Mesh(), /*first=*/0, allTriangles, shownPart);
}

/// Draws a rectangle in a single colour.
void Image::FillPlain(VertexBuilder& builder) {
    // Texel (2, 2) is in the middle of the atlas's white area, so the quad shows just its colour.
    builder.AddQuad(FilledRectangle(), PackColour(Colour()), {2, 2, 0, 0});
}

/// Draws a sprite, stretched to the whole rectangle. With ImageType::Sliced, its borders keep their size.
void Image::FillSprite(VertexBuilder& builder, const engine::ui::Sprite& picture) {
    const float textureWidth = static_cast<float>(picture.texture->Width()),
                textureHeight = static_cast<float>(picture.texture->Height());
    const engine::Rectangle part = ShownPart(picture);
    const engine::Rectangle rect = Rectangle().Rect();
    const uint32_t colour = PackColour(Colour());
    if (type == ImageType::Simple) {
        builder.AddQuad(rect, colour,
                        {part.x / textureWidth, part.y / textureHeight, part.width / textureWidth,
                         part.height / textureHeight});
        return;
    }

    // `border` holds the left, lower, right and upper border, in this order.
    const SlicedAxis horizontal{.start = rect.x,
                                .length = rect.width,
                                .firstBorder = picture.border.x,
                                .lastBorder = picture.border.z,
                                .spriteStart = part.x,
                                .spriteLength = part.width,
                                .textureLength = textureWidth};
    const SlicedAxis vertical{.start = rect.y,
                              .length = rect.height,
                              .firstBorder = picture.border.y,
                              .lastBorder = picture.border.w,
                              .spriteStart = part.y,
                              .spriteLength = part.height,
                              .textureLength = textureHeight};
    AddPieces(builder, horizontal.Cut(picture.texelsPerUnit), vertical.Cut(picture.texelsPerUnit), colour,
              /*withCentre=*/true);
}

/// Draws a rounded rectangle. The atlas only has one of its corners, which is mirrored for the others. The
/// innermost rows and columns of the corner are stretched to fill the space in between.
void Image::FillShape(VertexBuilder& builder, const engine::ui::Shape& themeShape) {
    const float pixelsPerUnit = PixelDensity();
    const engine::Rectangle rect = FilledRectangle();
    const float radius = std::min({themeShape.radius, rect.width / 2, rect.height / 2});
    const float blur = std::ceil(themeShape.blur * pixelsPerUnit) / pixelsPerUnit;  // ends on a whole pixel
    // The corner's image begins where the outer blur begins. It ends where the round edge, the inner blur and
    // the outline have ended.
    const float cornerSize = blur + std::max({radius, themeShape.blur, themeShape.line});
    const int imageSide = static_cast<int>(std::ceil(cornerSize * pixelsPerUnit)) + StretchedTexels;

    // The corner image's key in the atlas must contain `imageSide`: two radii that are equal after rounding
    // may still need images of different size. The PictureKind takes the lowest two bits.
    const uint64_t kindAndSide = CornerPicture | static_cast<uint64_t>(imageSide) << 2;
    const uint64_t key =
        AtlasKey(radius * pixelsPerUnit, themeShape.line * pixelsPerUnit, blur * pixelsPerUnit, kindAndSide);
    engine::ui::Shape drawn = themeShape;
    drawn.blur = blur;
    const AtlasCell& cell =
        Atlas::Shared().Picture(key, imageSide, imageSide, [&](std::span<uint8_t> coverage) {
            DrawCorner(drawn, radius, pixelsPerUnit, imageSide, coverage.data());
        });

    // The blur extends beyond the rectangle on all sides. A shape that is only a line has no centre.
    const Pieces x = MirrorCorner(rect.x - blur, rect.width + 2 * blur, cell.x, imageSide, pixelsPerUnit);
    const Pieces y = MirrorCorner(rect.y - blur, rect.height + 2 * blur, cell.y, imageSide, pixelsPerUnit);
    const bool isFilled = themeShape.line <= 0;
    AddPieces(builder, x, y, PackColour(Colour()), /*withCentre=*/isFilled);
}

/// Draws an icon, as large as fits into the rectangle.
void Image::FillIcon(VertexBuilder& builder, const engine::ui::Shape& themeShape) {
    const float pixelsPerUnit = PixelDensity();
    const engine::Rectangle rect = Rectangle().Rect();
    const int imageSide = static_cast<int>(std::lround(std::min(rect.width, rect.height) * pixelsPerUnit));
    if (imageSide <= 0) return;

    // The image in the atlas depends on the drawing commands, the width of the lines and the size.
    const uint64_t key = std::hash<std::string>()(themeShape.icon) ^
                         AtlasKey(themeShape.line, static_cast<float>(imageSide), 0, IconPicture);
    const AtlasCell& cell = Atlas::Shared().Picture(
        key, imageSide, imageSide,
        [&](std::span<uint8_t> coverage) { DrawIcon(themeShape, imageSide, coverage.data()); });

    // Place the icon in the middle of the rectangle, on whole pixels.
    const Vector2 centre = rect.Centre();
    const float size = static_cast<float>(imageSide) / pixelsPerUnit;
    const auto snap = [&](float value) { return std::round(value * pixelsPerUnit) / pixelsPerUnit; };
    builder.AddQuad({snap(centre.x - size / 2), snap(centre.y - size / 2), size, size}, PackColour(Colour()),
                    cell.Rectangle());
}

// --- RawImage

void RawImage::SetPicture(Asset<engine::Texture> value) {
    if (texture == value) return;
    texture = std::move(value);
    InvalidateMesh();
}

void RawImage::SetUvRect(const engine::Rectangle& part) {
    if (uvRect == part) return;
    uvRect = part;
    InvalidateMesh();
}

void RawImage::BuildMesh(VertexBuilder& builder) {
    SetTexture(texture);
    builder.AddQuad(Rectangle().Rect(), PackColour(Colour()), uvRect);
}

}  // namespace engine::ui
