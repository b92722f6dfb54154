#include "engine/ui/widgets/Label.h"

#include <cmath>

#include "engine/render/Texture.h"
#include "engine/ui/Atlas.h"
#include "engine/ui/Canvas.h"
#include "engine/ui/layout/Layout.h"

namespace engine::ui {

namespace {

/// Draws a continuous line below consecutive letters.
class Underline {
public:
    Underline(VertexBuilder& builder, float fontSize, float scale)
        : m_builder(builder), m_fontSize(fontSize), m_scale(scale) {}

    void Add(const TextLayout::Character& character, float baseline, uint32_t colour) {
        if (m_to > m_from && (baseline != m_baseline || colour != m_colour)) End();
        if (m_to <= m_from) m_from = character.x;
        m_to = character.x + character.width;
        m_baseline = baseline;
        m_colour = colour;
    }
    void End() {
        if (m_to <= m_from) return;
        const auto snap = [&](float value) { return std::round(value * m_scale) / m_scale; };
        const float height = std::max(1.0f, std::round(m_fontSize * m_scale / 18)) / m_scale;
        // Texel (2, 2) is in the middle of the atlas's white area, so the line shows just its colour.
        m_builder.AddQuad(
            {snap(m_from), snap(m_baseline - m_fontSize * 0.15f) - height, snap(m_to) - snap(m_from), height},
            m_colour, {2, 2, 0, 0});
        m_from = m_to = 0;
    }

private:
    VertexBuilder& m_builder;
    float m_fontSize, m_scale, m_from = 0, m_to = 0, m_baseline = 0;
    uint32_t m_colour = 0;
};

}  // namespace

void TextGraphic::SetText(std::string value) {
    if (text == value) return;
    text = std::move(value);
    InvalidateText();
}

void TextGraphic::SetOutline(float width, engine::Colour colour) {
    outlineColour = colour;
    outlineWidth = width;
    InvalidateMesh();
}

void TextGraphic::InvalidateText() {
    m_stale = true;
    m_measured[0] = m_measured[1] = {};
    InvalidateMesh();
    if (ActiveAndEnabled()) Layout::Invalidate(Rectangle());
}

void TextGraphic::InvalidateMesh() {
    OnGeometryChanged.Raise();
    Graphic::InvalidateMesh();
}

void TextGraphic::OnResized() {
    m_stale = true;
    Graphic::OnResized();
}

TextSettings TextGraphic::Settings(Vector2 extents) const {
    return {.family = m_family,
            .size = fontSize,
            .bold = bold,
            .markup = markup,
            .wrap = wrap,
            .lineSpacing = lineSpacing,
            .alignment = alignment,
            .extents = extents,
            .pivot = Rectangle().Pivot(),
            .keepOverflow = !truncate};
}

const TextLayout& TextGraphic::ShownLayout() {
    const Vector2 size = Rectangle().Size();
    // Compare the size too: a hidden label isn't notified when its size changes.
    if (!m_stale && m_size == size) return m_layout;
    m_layout.Populate(ShownText(), Settings(size));
    m_size = size;
    m_stale = false;
    return m_layout;
}

SizeHint TextGraphic::MeasureSize(Axis axis) {
    // Cache the results, because layouts ask often. The width depends only on the text, the height also on
    // the width.
    const bool wide = axis == Axis::Horizontal;
    Measured& known = m_measured[wide ? 0 : 1];
    const float width = wide ? 0 : Rectangle().Size().x;
    if (known.width != width) {
        TextSettings settings = Settings({width, 0});
        settings.wrap &= !wide;
        const Vector2 size = m_layout.Measure(ShownText(), settings);
        known = {width, wide ? size.x : size.y};
    }
    // The text has no minimum width, because its lines can be wrapped. Its minimum height is that of all its
    // lines.
    return {wide ? -1 : known.size, known.size, -1};
}

Vector2 TextGraphic::SnapToPixel(Vector2 point) const {
    const Canvas* canvas = GetCanvas();
    if (!canvas || canvas->Mode() == CanvasMode::World) return point;
    const float scale = canvas->ScaleFactor();
    return {std::round(point.x * scale) / scale, std::round(point.y * scale) / scale};
}

void TextGraphic::BuildMesh(VertexBuilder& builder) {
    SetSnapping(true);
    ShownLayout();
    if (outlineWidth > 0) FillGlyphs(builder, outlineWidth);
    FillGlyphs(builder, 0);
}

void TextGraphic::FillGlyphs(VertexBuilder& builder, float outline) {
    const float scale = PixelDensity();
    const engine::Colour own = outline > 0 ? outlineColour.value : TextColour();
    uint32_t packed = PackColour(own);
    int span = -1;
    Underline underline(builder, fontSize, scale);
    const Canvas* canvas = GetCanvas();
    const bool inWorld = canvas && canvas->Mode() == CanvasMode::World;
    // On World canvases, the edge of a glyph may lie between two pixels of the screen. A thin stroke there
    // would be lost: for "一", that's the whole character. So draw one more texel on each side.
    const float edge = inWorld ? 1 : 0;
    GlyphLook look{.pixels = fontSize * scale, .outline = outline * scale};
    for (const TextLayout::Glyph& glyph : m_layout.Glyphs()) {
        if (glyph.span != span) {
            span = glyph.span;
            const TextSpan& part = m_layout.Spans()[glyph.span];
            look.slanted = part.italic;
            // The label's opacity also applies to colours in the markup.
            const bool marked = part.coloured && outline <= 0;
            packed = PackColour(
                marked ? engine::Colour{part.colour.r, part.colour.g, part.colour.b, part.colour.a * own.a}
                       : own);
        }
        if (outline <= 0 && m_layout.Spans()[glyph.span].underlined)
            underline.Add(m_layout.Characters()[static_cast<size_t>(glyph.character)], glyph.position.y,
                          packed);
        else
            underline.End();
        const float quarters = std::round(glyph.position.x * scale * 4);
        // On the screen, the images of glyphs lie on whole pixels, and `phase` moves the glyph within its
        // image by quarters of a pixel. On World canvases, images don't lie on whole pixels anyway, so four
        // images for each glyph would only fill the atlas.
        const float pen = inWorld ? quarters / 4 : std::floor(quarters / 4);
        look.phase = static_cast<uint8_t>(quarters - pen * 4);
        const GlyphCell& drawn = Atlas::Shared().Glyph(*glyph.face, glyph.glyph, look);
        if (drawn.cell.width == 0) continue;
        const float baseline = std::round(glyph.position.y * scale);
        const engine::Rectangle cell = drawn.cell.Rectangle();
        const float width = cell.width + 2 * edge, height = cell.height + 2 * edge;
        builder.AddQuad({(pen + static_cast<float>(drawn.left) - edge) / scale,
                         (baseline + static_cast<float>(drawn.bottom) - edge) / scale, width / scale,
                         height / scale},
                        packed, {cell.x - edge, cell.y - edge, width, height});
    }
    underline.End();
}

}  // namespace engine::ui
