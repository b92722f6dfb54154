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

uint64_t AtlasKey(float a, float b, float c, uint64_t kind) {
    const auto part = [](float value) { return static_cast<uint64_t>(std::lround(value * 8)) & 0xFFFF; };
    return part(a) | part(b) << 16 | part(c) << 32 | kind << 48;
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
    const engine::Rectangle& part = sprite->part;
    const float texels = axis == Axis::Horizontal
                             ? (part.width > 0 ? part.width : static_cast<float>(sprite->texture->Width()))
                             : (part.width > 0 ? part.height : static_cast<float>(sprite->texture->Height()));
    return {-1, texels / sprite->texelsPerUnit, -1};
}

float Image::MaxPixelDensity() const {
    const engine::ui::Shape* form = shape.empty() ? nullptr : Theme::Current().FindShape(shape);
    if (!form) return CanvasRenderer::MaxPixelDensity();
    const Vector2 size = Rectangle().Size();
    const float whole = std::min(size.x, size.y);
    const float drawn = form->icon.empty() ? std::min(form->radius, whole / 2) + form->blur : whole;
    return LargestPicture / std::max(drawn, 1.0f);
}

engine::Rectangle Image::FilledRectangle() {
    engine::Rectangle rect = Rectangle().Rect();
    (fillAxis == Axis::Horizontal ? rect.width : rect.height) *= fillAmount;
    const float scale = PixelDensity();
    const auto snap = [&](float value) { return std::round(value * scale) / scale; };
    const float x = snap(rect.x), y = snap(rect.y);
    return {x, y, snap(rect.Right()) - x, snap(rect.Top()) - y};
}

void Image::BuildMesh(VertexBuilder& builder) {
    const engine::ui::Shape* form = shape.empty() ? nullptr : Theme::Current().FindShape(shape);
    const bool picture = !UsesAtlas();
    SetSnapping(!picture);
    SetTexture(picture ? ShownSprite()->texture : nullptr);
    if (picture)
        FillSprite(builder, *ShownSprite());
    else if (!form)
        FillPlain(builder);
    else if (form->icon.empty())
        FillShape(builder, *form);
    else
        FillIcon(builder, *form);
    // Only sprites are cut off at `fillAmount` here. Rectangles were already drawn shorter, so that a bar
    // with round ends keeps both ends.
    if (fillAmount >= 1 || !picture) return;

    engine::Rectangle part = Rectangle().Rect();
    (fillAxis == Axis::Horizontal ? part.width : part.height) *= fillAmount;
    const std::vector<uint32_t> whole = std::move(builder.Mesh().indices);
    builder.Mesh().indices.clear();
    ClipTriangles(builder.Mesh(), 0, whole, part);
}

void Image::FillPlain(VertexBuilder& builder) {
    // Texel (2, 2) is in the middle of the atlas's white area, so the quad shows just its colour.
    builder.AddQuad(FilledRectangle(), PackColour(Colour()), {2, 2, 0, 0});
}

void Image::FillSprite(VertexBuilder& builder, const engine::ui::Sprite& picture) {
    const float width = static_cast<float>(picture.texture->Width()),
                height = static_cast<float>(picture.texture->Height());
    const engine::Rectangle part =
        picture.part.width > 0 ? picture.part : engine::Rectangle{0, 0, width, height};
    const engine::Rectangle rect = Rectangle().Rect();
    const uint32_t colour = PackColour(Colour());
    if (type == ImageType::Simple) {
        builder.AddQuad(rect, colour,
                        {part.x / width, part.y / height, part.width / width, part.height / height});
        return;
    }
    const auto cut = [&](float start, float size, float low, float high, float from, float length,
                         float texels) {
        // If there isn't enough space for both borders, shrink them in proportion.
        const float both = (low + high) / picture.texelsPerUnit,
                    fit = both > size && both > 0 ? size / both : 1;
        const float a = low / picture.texelsPerUnit * fit, b = high / picture.texelsPerUnit * fit;
        const float first = (from + low) / texels, second = (from + length - high) / texels;
        return Pieces{{start, start + a, start + size - b, start + size},
                      {from / texels, first, second},
                      {first, second, (from + length) / texels}};
    };
    AddPieces(builder, cut(rect.x, rect.width, picture.border.x, picture.border.z, part.x, part.width, width),
              cut(rect.y, rect.height, picture.border.y, picture.border.w, part.y, part.height, height),
              colour, true);
}

/// Draws a rounded rectangle. The atlas only has one of its corners, which is mirrored for the others. The
/// innermost rows and columns of the corner are stretched to fill the space in between.
void Image::FillShape(VertexBuilder& builder, const engine::ui::Shape& form) {
    const float scale = PixelDensity();
    const engine::Rectangle rect = FilledRectangle();
    const float radius = std::min({form.radius, rect.width / 2, rect.height / 2});
    const float blur = std::ceil(form.blur * scale) / scale;
    // Number of rows and columns of the corner image that are stretched. There must be two: on World
    // canvases, texture filtering also reads the neighbouring texels, which would otherwise belong to the
    // next image in the atlas.
    constexpr int Inner = 2;
    const int side =
        static_cast<int>(std::ceil((blur + std::max({radius, form.blur, form.line})) * scale)) + Inner;
    engine::ui::Shape drawn = form;
    drawn.blur = blur;
    // The corner image's key in the atlas must contain `side`: two radii that are equal after rounding may
    // still need images of different size.
    const uint64_t kind = 1 | static_cast<uint64_t>(side) << 2;
    const AtlasCell& cell = Atlas::Shared().Picture(
        AtlasKey(radius * scale, form.line * scale, blur * scale, kind), side, side,
        [&](std::span<uint8_t> coverage) { DrawCorner(drawn, radius, scale, side, coverage.data()); });

    const auto cut = [&](float start, float size, float from) {
        start -= blur;
        size += 2 * blur;
        const float corner = std::min(static_cast<float>(side - Inner) / scale, size / 2),
                    end = from + corner * scale;
        const float inner = from + static_cast<float>(side) - Inner / 2.0f;
        return Pieces{{start, start + corner, start + size - corner, start + size},
                      {from, inner, end},
                      {end, inner, from}};
    };
    AddPieces(builder, cut(rect.x, rect.width, cell.x), cut(rect.y, rect.height, cell.y),
              PackColour(Colour()), form.line <= 0);
}

void Image::FillIcon(VertexBuilder& builder, const engine::ui::Shape& form) {
    const float scale = PixelDensity();
    const engine::Rectangle rect = Rectangle().Rect();
    const int side = static_cast<int>(std::lround(std::min(rect.width, rect.height) * scale));
    if (side <= 0) return;
    const uint64_t key =
        std::hash<std::string>()(form.icon) ^ AtlasKey(form.line, static_cast<float>(side), 0, 2);
    const AtlasCell& cell = Atlas::Shared().Picture(
        key, side, side, [&](std::span<uint8_t> coverage) { DrawIcon(form, side, coverage.data()); });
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
