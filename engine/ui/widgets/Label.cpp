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

    /// Continues the line below another letter. If that has another baseline or colour, starts a new line.
    void Add(const TextLayout::Character& character, float baseline, uint32_t colour) {
        const bool canContinue = baseline == m_baseline && colour == m_colour;
        if (m_to > m_from && !canContinue) End();
        if (m_to <= m_from) m_from = character.x;
        m_to = character.x + character.width;
        m_baseline = baseline;
        m_colour = colour;
    }

    /// Draws the line that has begun, if any.
    void End() {
        if (m_to <= m_from) return;
        // The line lies on whole pixels, and is at least one pixel thick.
        const auto snap = [&](float value) { return std::round(value * m_scale) / m_scale; };
        const float height = std::max(1.0f, std::round(m_fontSize * m_scale / 18)) / m_scale;
        const float top = snap(m_baseline - m_fontSize * 0.15f);
        // Texel (2, 2) is in the middle of the atlas's white area, so the line shows just its colour.
        m_builder.AddQuad({snap(m_from), top - height, snap(m_to) - snap(m_from), height}, m_colour,
                          {2, 2, 0, 0});
        m_from = m_to = 0;
    }

private:
    VertexBuilder& m_builder;
    float m_fontSize, m_scale;
    /// Left and right end of the line that has begun; equal if there is none.
    float m_from = 0, m_to = 0;
    float m_baseline = 0;
    uint32_t m_colour = 0;
};

/// Returns the colour of a span's letters. `labelColour` applies if the markup sets no other.
Colour LetterColour(const TextSpan& span, Colour labelColour) {
    if (!span.coloured) return labelColour;
    // The label's opacity also applies to colours in the markup.
    Colour colour = span.colour;
    colour.a *= labelColour.a;
    return colour;
}

/// Adds a quad with the image of a glyph. `pen` is the glyph's position on the baseline, in pixels. `scale`
/// is in pixels per unit. `margin`: how many texels around the image to draw as well.
void AddGlyphImage(VertexBuilder& builder, const GlyphCell& image, Vector2 pen, float scale, float margin,
                   uint32_t colour) {
    const Rectangle cell = image.cell.Rectangle();
    const float width = cell.width + 2 * margin, height = cell.height + 2 * margin;
    const Rectangle place{(pen.x + static_cast<float>(image.left) - margin) / scale,
                          (pen.y + static_cast<float>(image.bottom) - margin) / scale, width / scale,
                          height / scale};
    builder.AddQuad(place, colour, {cell.x - margin, cell.y - margin, width, height});
}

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
    const bool isWidth = axis == Axis::Horizontal;
    Measured& cached = m_measured[isWidth ? 0 : 1];
    const float width = isWidth ? 0 : Rectangle().Size().x;
    if (cached.width != width) {
        TextSettings settings = Settings({width, 0});
        if (isWidth) settings.wrap = false;
        const Vector2 size = m_layout.Measure(ShownText(), settings);
        cached = {width, isWidth ? size.x : size.y};
    }

    // The text has no minimum width, because its lines can be wrapped. Its minimum height is that of all its
    // lines.
    return {.min = isWidth ? -1 : cached.size, .preferred = cached.size, .flexible = -1};
}

Vector2 TextGraphic::SnapToPixel(Vector2 point) const {
    const Canvas* canvas = GetCanvas();
    if (!canvas || canvas->Mode() == CanvasMode::World) return point;
    const float scale = canvas->ScaleFactor();
    return {std::round(point.x * scale) / scale, std::round(point.y * scale) / scale};
}

void TextGraphic::BuildMesh(VertexBuilder& builder) {
    SetSnapping(true);
    // Bring `m_layout` up to date.
    ShownLayout();

    // Draw the outline first, so that the letters cover its inner part.
    if (outlineWidth > 0) FillGlyphs(builder, outlineWidth);
    FillGlyphs(builder, 0);
}

void TextGraphic::FillGlyphs(VertexBuilder& builder, float outline) {
    const float scale = PixelDensity();
    const bool isOutline = outline > 0;
    const engine::Colour baseColour = isOutline ? outlineColour.value : TextColour();
    const Canvas* canvas = GetCanvas();
    const bool inWorld = canvas && canvas->Mode() == CanvasMode::World;
    // On World canvases, the edge of a glyph may lie between two pixels of the screen. A thin stroke there
    // would be lost: for "一", that's the whole character. So draw one more texel on each side.
    const float margin = inWorld ? 1 : 0;

    GlyphLook look{.pixels = fontSize * scale, .outline = outline * scale};
    uint32_t packedColour = 0;
    int currentSpan = -1;
    Underline underline(builder, fontSize, scale);
    for (const TextLayout::Glyph& glyph : m_layout.Glyphs()) {
        const TextSpan& style = m_layout.Spans()[glyph.span];
        if (glyph.span != currentSpan) {
            currentSpan = glyph.span;
            look.slanted = style.italic;
            packedColour = PackColour(isOutline ? baseColour : LetterColour(style, baseColour));
        }

        if (style.underlined && !isOutline) {
            const TextLayout::Character& character =
                m_layout.Characters()[static_cast<size_t>(glyph.character)];
            underline.Add(character, glyph.position.y, packedColour);
        } else {
            underline.End();
        }

        // On the screen, the images of glyphs lie on whole pixels, and `phase` moves the glyph within its
        // image by quarters of a pixel. On World canvases, images don't lie on whole pixels anyway, so four
        // images for each glyph would only fill the atlas.
        const float quarterPixels = std::round(glyph.position.x * scale * 4);
        const float penX = inWorld ? quarterPixels / 4 : std::floor(quarterPixels / 4);
        look.phase = static_cast<uint8_t>(quarterPixels - penX * 4);
        const GlyphCell& image = Atlas::Shared().Glyph(*glyph.face, glyph.glyph, look);
        const bool isEmpty = image.cell.width == 0;
        if (isEmpty) continue;
        const float baseline = std::round(glyph.position.y * scale);
        AddGlyphImage(builder, image, {penX, baseline}, scale, margin, packedColour);
    }
    underline.End();
}

}  // namespace engine::ui
