#include "engine/ui/widgets/Image.h"

#include <algorithm>
#include <cmath>

#include "engine/render/Texture.h"
#include "engine/ui/Atlas.h"
#include "engine/ui/ClipMesh.h"
#include "engine/ui/layout/Layout.h"

namespace engine::ui {

namespace {

/// An image cut into three pieces along one axis. `place`: where the pieces begin and end in the widget's
/// rectangle. `from` and `to`: texture coordinates at which each piece begins and ends.
struct Pieces {
    float place[4], from[3], to[3];
};

/// Adds the nine pieces of an image as quads. Pieces that have no space are left out, and so is the one in
/// the middle if `withCentre` is false.
void AddPieces(VertexBuilder& builder, const Pieces& x, const Pieces& y, uint32_t colour, bool withCentre) {
    for (int row = 0; row < 3; ++row) {
        for (int column = 0; column < 3; ++column) {
            if (row == 1 && column == 1 && !withCentre) continue;
            const Rectangle place{x.place[column], y.place[row], x.place[column + 1] - x.place[column],
                                  y.place[row + 1] - y.place[row]};
            if (place.width <= 0 || place.height <= 0) continue;
            builder.AddQuad(
                place, colour,
                {x.from[column], y.from[row], x.to[column] - x.from[column], y.to[row] - y.from[row]});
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

    Pieces Cut(float texelsPerUnit) const {
        // If there isn't enough space for both borders, shrink them in proportion.
        const float borders = (firstBorder + lastBorder) / texelsPerUnit;
        const float shrink = borders > length && borders > 0 ? length / borders : 1;
        const float first = firstBorder / texelsPerUnit * shrink, last = lastBorder / texelsPerUnit * shrink;

        const float firstEnd = (spriteStart + firstBorder) / textureLength;
        const float lastStart = (spriteStart + spriteLength - lastBorder) / textureLength;
        return {.place = {start, start + first, start + length - last, start + length},
                .from = {spriteStart / textureLength, firstEnd, lastStart},
                .to = {firstEnd, lastStart, (spriteStart + spriteLength) / textureLength}};
    }
};

/// Number of innermost rows and columns of a corner's image that are stretched to fill the space between the
/// corners. There must be two: on World canvases, texture filtering also reads the neighbouring texels, which
/// would otherwise belong to the next image in the atlas.
constexpr int StretchedTexels = 2;

/// Covers one axis of a rounded rectangle with the image of a corner, which is mirrored at the other end.
/// `start` and `length` are in units. `imageStart` and `side`, position and size of the image in the atlas,
/// are in texels. `scale` is in texels per unit.
Pieces MirrorCorner(float start, float length, float imageStart, int side, float scale) {
    // If the rectangle is too small for two whole corners, each gets half of it.
    const float corner = std::min(static_cast<float>(side - StretchedTexels) / scale, length / 2);
    const float cornerEnd = imageStart + corner * scale;
    // The piece in between shows a single point of the image, between the stretched texels. The texture
    // coordinates of the last piece run backwards, which mirrors it.
    const float middle = imageStart + static_cast<float>(side) - StretchedTexels / 2.0f;
    return {.place = {start, start + corner, start + length - corner, start + length},
            .from = {imageStart, middle, cornerEnd},
            .to = {cornerEnd, middle, imageStart}};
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
void Shorten(Rectangle& rect, Axis axis, float share) {
    float& length = axis == Axis::Horizontal ? rect.width : rect.height;
    length *= share;
}

}  // namespace

void Image::SetSprite(Asset<engine::ui::Sprite> value) {
    if (sprite == value) return;
    sprite = std::move(value);
    InvalidateMesh();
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

SizeHint Image::MeasureSize(Axis axis) {
    if (!sprite || !sprite->texture) return {};
    const engine::Rectangle part = ShownPart(*sprite);
    const float texels = axis == Axis::Horizontal ? part.width : part.height;
    return {.min = -1, .preferred = texels / sprite->texelsPerUnit, .flexible = -1};
}

float Image::MaxPixelDensity() const {
    const engine::ui::Shape* form = shape.empty() ? nullptr : Theme::Current().FindShape(shape);
    if (!form) return CanvasRenderer::MaxPixelDensity();

    // An icon is rasterised as a whole, but of a rounded rectangle only one corner.
    const Vector2 size = Rectangle().Size();
    const float shorterSide = std::min(size.x, size.y);
    const float rasterised =
        form->icon.empty() ? std::min(form->radius, shorterSide / 2) + form->blur : shorterSide;
    return LargestPicture / std::max(rasterised, 1.0f);
}

engine::Rectangle Image::FilledRectangle() {
    engine::Rectangle rect = Rectangle().Rect();
    Shorten(rect, fillAxis, fillAmount);

    const float scale = PixelDensity();
    const auto snap = [&](float value) { return std::round(value * scale) / scale; };
    const float x = snap(rect.x), y = snap(rect.y);
    return {x, y, snap(rect.Right()) - x, snap(rect.Top()) - y};
}

void Image::BuildMesh(VertexBuilder& builder) {
    const engine::ui::Shape* form = shape.empty() ? nullptr : Theme::Current().FindShape(shape);
    const bool showsSprite = !UsesAtlas();
    SetSnapping(!showsSprite);
    SetTexture(showsSprite ? ShownSprite()->texture : nullptr);

    if (showsSprite)
        FillSprite(builder, *ShownSprite());
    else if (!form)
        FillPlain(builder);
    else if (form->icon.empty())
        FillShape(builder, *form);
    else
        FillIcon(builder, *form);

    // Only sprites are cut off at `fillAmount` here. Rectangles were already drawn shorter, so that a bar
    // with round ends keeps both ends.
    if (!showsSprite || fillAmount >= 1) return;

    engine::Rectangle shownPart = Rectangle().Rect();
    Shorten(shownPart, fillAxis, fillAmount);
    const std::vector<uint32_t> allTriangles = std::move(builder.Mesh().indices);
    builder.Mesh().indices.clear();
    ClipTriangles(builder.Mesh(), /*first=*/0, allTriangles, shownPart);
}

void Image::FillPlain(VertexBuilder& builder) {
    // Texel (2, 2) is in the middle of the atlas's white area, so the quad shows just its colour.
    builder.AddQuad(FilledRectangle(), PackColour(Colour()), {2, 2, 0, 0});
}

void Image::FillSprite(VertexBuilder& builder, const engine::ui::Sprite& picture) {
    const float width = static_cast<float>(picture.texture->Width()),
                height = static_cast<float>(picture.texture->Height());
    const engine::Rectangle part = ShownPart(picture);
    const engine::Rectangle rect = Rectangle().Rect();
    const uint32_t colour = PackColour(Colour());
    if (type == ImageType::Simple) {
        builder.AddQuad(rect, colour,
                        {part.x / width, part.y / height, part.width / width, part.height / height});
        return;
    }

    const SlicedAxis horizontal{.start = rect.x,
                                .length = rect.width,
                                .firstBorder = picture.border.x,
                                .lastBorder = picture.border.z,
                                .spriteStart = part.x,
                                .spriteLength = part.width,
                                .textureLength = width};
    const SlicedAxis vertical{.start = rect.y,
                              .length = rect.height,
                              .firstBorder = picture.border.y,
                              .lastBorder = picture.border.w,
                              .spriteStart = part.y,
                              .spriteLength = part.height,
                              .textureLength = height};
    AddPieces(builder, horizontal.Cut(picture.texelsPerUnit), vertical.Cut(picture.texelsPerUnit), colour,
              /*withCentre=*/true);
}

/// Draws a rounded rectangle. The atlas only has one of its corners, which is mirrored for the others. The
/// innermost rows and columns of the corner are stretched to fill the space in between.
void Image::FillShape(VertexBuilder& builder, const engine::ui::Shape& form) {
    const float scale = PixelDensity();
    const engine::Rectangle rect = FilledRectangle();
    const float radius = std::min({form.radius, rect.width / 2, rect.height / 2});
    const float blur = std::ceil(form.blur * scale) / scale;
    // The corner's image begins where the outer blur begins. It ends where the round edge, the inner blur and
    // the outline have ended.
    const float cornerSize = blur + std::max({radius, form.blur, form.line});
    const int side = static_cast<int>(std::ceil(cornerSize * scale)) + StretchedTexels;

    // The corner image's key in the atlas must contain `side`: two radii that are equal after rounding may
    // still need images of different size. The PictureKind takes two bits, so `side` comes after those.
    const uint64_t kind = CornerPicture | static_cast<uint64_t>(side) << 2;
    const uint64_t key = AtlasKey(radius * scale, form.line * scale, blur * scale, kind);
    engine::ui::Shape drawn = form;
    drawn.blur = blur;
    const AtlasCell& cell = Atlas::Shared().Picture(key, side, side, [&](std::span<uint8_t> coverage) {
        DrawCorner(drawn, radius, scale, side, coverage.data());
    });

    // The blur extends beyond the rectangle on all sides. A shape that is only a line has no centre.
    const Pieces x = MirrorCorner(rect.x - blur, rect.width + 2 * blur, cell.x, side, scale);
    const Pieces y = MirrorCorner(rect.y - blur, rect.height + 2 * blur, cell.y, side, scale);
    const bool isFilled = form.line <= 0;
    AddPieces(builder, x, y, PackColour(Colour()), /*withCentre=*/isFilled);
}

void Image::FillIcon(VertexBuilder& builder, const engine::ui::Shape& form) {
    const float scale = PixelDensity();
    const engine::Rectangle rect = Rectangle().Rect();
    const int side = static_cast<int>(std::lround(std::min(rect.width, rect.height) * scale));
    if (side <= 0) return;

    const uint64_t key =
        std::hash<std::string>()(form.icon) ^ AtlasKey(form.line, static_cast<float>(side), 0, IconPicture);
    const AtlasCell& cell = Atlas::Shared().Picture(
        key, side, side, [&](std::span<uint8_t> coverage) { DrawIcon(form, side, coverage.data()); });

    // Place the icon in the middle of the rectangle, on whole pixels.
    const Vector2 centre = rect.Centre();
    const float size = static_cast<float>(side) / scale;
    const auto snap = [&](float value) { return std::round(value * scale) / scale; };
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
