#include "engine/ui/widgets/Label.h"

#include <cmath>

#include "engine/render/Texture.h"
#include "engine/ui/Atlas.h"
#include "engine/ui/Canvas.h"
#include "engine/ui/layout/Layout.h"

namespace engine::ui {

namespace {

/// Draws one line below letters that follow each other.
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
        // In the middle of the atlas's white texels.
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
    MarkText();
}

void TextGraphic::SetOutline(float width, engine::Colour colour) {
    outlineColour = colour;
    outlineWidth = width;
    MarkVertices();
}

void TextGraphic::MarkText() {
    m_stale = true;
    m_measured[0] = m_measured[1] = {};
    MarkVertices();
    if (ActiveAndEnabled()) Layout::Mark(Rectangle());
}

void TextGraphic::MarkVertices() {
    OnGeometryChanged.Raise();
    Graphic::MarkVertices();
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
            .keepOutside = !truncate};
}

const TextLayout& TextGraphic::ShownLayout() {
    const Vector2 size = Rectangle().Size();
    // While it is hidden, nobody tells it of a new size.
    if (!m_stale && m_size == size) return m_layout;
    m_layout.Populate(ShownText(), Settings(size));
    m_size = size;
    m_stale = false;
    return m_layout;
}

SizeWish TextGraphic::Wish(Axis axis) {
    // Layouts ask often: one answer holds for the text, the other one for a width.
    const bool wide = axis == Axis::Horizontal;
    Measured& known = m_measured[wide ? 0 : 1];
    const float width = wide ? 0 : Rectangle().Size().x;
    if (known.width != width) {
        TextSettings settings = Settings({width, 0});
        settings.wrap &= !wide;
        const Vector2 size = m_layout.Measure(ShownText(), settings);
        known = {width, wide ? size.x : size.y};
    }
    // Lines can be broken elsewhere, but not made lower.
    return {wide ? -1 : known.size, known.size, -1};
}

Vector2 TextGraphic::SnapToPixel(Vector2 point) const {
    const Canvas* canvas = GetCanvas();
    if (!canvas || canvas->Mode() == CanvasMode::World) return point;
    const float scale = canvas->ScaleFactor();
    return {std::round(point.x * scale) / scale, std::round(point.y * scale) / scale};
}

void TextGraphic::Fill(VertexBuilder& builder) {
    SetSnapping(true);
    ShownLayout();
    if (outlineWidth > 0) FillGlyphs(builder, outlineWidth);
    FillGlyphs(builder, 0);
}

void TextGraphic::FillGlyphs(VertexBuilder& builder, float outline) {
    const float scale = PixelDensity();
    const engine::Colour own = outline > 0 ? outlineColour.value : Ink();
    uint32_t packed = PackColour(own);
    int span = -1;
    Underline underline(builder, fontSize, scale);
    const Canvas* canvas = GetCanvas();
    const bool inWorld = canvas && canvas->Mode() == CanvasMode::World;
    // Between the screen's pixels a stroke at the very edge would be lost, and with it all of a thin "一".
    const float edge = inWorld ? 1 : 0;
    GlyphLook look{.pixels = fontSize * scale, .outline = outline * scale};
    for (const TextLayout::Glyph& glyph : m_layout.Glyphs()) {
        if (glyph.span != span) {
            span = glyph.span;
            const TextSpan& part = m_layout.Spans()[glyph.span];
            look.slanted = part.italic;
            // Marked colours fade with the label.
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
        // In the world nothing lies on whole pixels, and a picture for each quarter would only fill the
        // atlas.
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
