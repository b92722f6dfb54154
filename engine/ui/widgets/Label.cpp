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
    Underline(VertexBuilder& builder, float fontSize, float pixelsPerUnit)
        : m_builder(builder), m_fontSize(fontSize), m_pixelsPerUnit(pixelsPerUnit) {}

    /// Continues the line below another letter. If that has another baseline or colour, starts a new line.
    void Add(const TextLayout::Character& character, float baseline, uint32_t colour) {
        const bool canContinue = baseline == m_baseline && colour == m_colour;
        const bool hasLine = m_to > m_from;
        if (hasLine && !canContinue) End();
        if (m_to <= m_from) m_from = character.x;  // a new line begins here
        m_to = character.x + character.width;
        m_baseline = baseline;
        m_colour = colour;
    }

    /// Draws the line that has begun, if any.
    void End() {
        if (m_to <= m_from) return;  // no line has begun
        // The line lies on whole pixels, 0.15 font sizes below the baseline. Its thickness is 1/18 of
        // the font size, but at least one pixel.
        const auto snap = [&](float value) { return std::round(value * m_pixelsPerUnit) / m_pixelsPerUnit; };
        const float height = std::max(1.0f, std::round(m_fontSize * m_pixelsPerUnit / 18)) / m_pixelsPerUnit;
        const float top = snap(m_baseline - m_fontSize * 0.15f);
        // Texel (2, 2) is in the middle of the atlas's white area, so the line shows just its colour.
        m_builder.AddQuad({snap(m_from), top - height, snap(m_to) - snap(m_from), height}, m_colour,
                          {2, 2, 0, 0});
        m_from = m_to = 0;
    }

private:
    VertexBuilder& m_builder;
    float m_fontSize, m_pixelsPerUnit;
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

/// Draws a glyph with its image from the atlas. `look` describes the glyph except for its `phase`, which
/// follows from the glyph's position. `isInWorld`: whether the canvas is a World canvas.
void DrawGlyph(VertexBuilder& builder, const TextLayout::Glyph& glyph, GlyphLook look, float pixelsPerUnit,
               bool isInWorld, uint32_t colour) {
    // On the screen, images lie on whole pixels. So a glyph between two pixels needs an image in which it's
    // moved by `phase` quarters of a pixel. On World canvases, images don't lie on whole pixels anyway, so
    // four images for each glyph would only fill the atlas.
    const float quarterPixels = std::round(glyph.position.x * pixelsPerUnit * 4);
    const float penX = isInWorld ? quarterPixels / 4 : std::floor(quarterPixels / 4);
    look.phase = static_cast<uint8_t>(quarterPixels - penX * 4);
    const GlyphCell& image = Atlas::Shared().Glyph(*glyph.face, glyph.glyph, look);
    const bool isEmpty = image.cell.width == 0;
    if (isEmpty) return;

    // On World canvases, the edge of a glyph may lie between two pixels of the screen. A thin stroke there
    // would be lost: for "一", that's the whole character. So draw one more texel on each side.
    const float margin = isInWorld ? 1 : 0;
    const float baseline = std::round(glyph.position.y * pixelsPerUnit);
    const Rectangle cell = image.cell.Rectangle();
    const float width = cell.width + 2 * margin, height = cell.height + 2 * margin;
    const Rectangle place{(penX + static_cast<float>(image.left) - margin) / pixelsPerUnit,
                          (baseline + static_cast<float>(image.bottom) - margin) / pixelsPerUnit,
                          width / pixelsPerUnit, height / pixelsPerUnit};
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

/// Called when the text or its layout has changed, and with it perhaps the size that the label wants.
void TextGraphic::InvalidateText() {
    m_isLayoutStale = true;
    m_cachedHints[0] = m_cachedHints[1] = {};
    InvalidateMesh();
    if (ActiveAndEnabled()) Layout::Invalidate(Rectangle());
}

void TextGraphic::InvalidateMesh() {
    OnGeometryChanged.Raise();
    Graphic::InvalidateMesh();
}

void TextGraphic::OnResized() {
    m_isLayoutStale = true;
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
            .pivot = Rectangle().Pivot(),  // positions in the layout are relative to it
            .keepOverflow = !truncate};
}

const TextLayout& TextGraphic::ShownLayout() {
    const Vector2 size = Rectangle().Size();
    // Compare the size too: a hidden label isn't notified when its size changes.
    if (!m_isLayoutStale && m_layoutSize == size) return m_layout;
    m_layout.Populate(ShownText(), Settings(size));
    m_layoutSize = size;
    m_isLayoutStale = false;
    return m_layout;
}

/// Returns how much space the text needs along one axis.
SizeHint TextGraphic::MeasureSize(Axis axis) {
    // Cache the results, because layouts ask often. The wanted height depends on the label's width. The
    // wanted width doesn't, so `forWidth` is always 0 for it.
    const bool isWidth = axis == Axis::Horizontal;
    CachedHint& cached = m_cachedHints[isWidth ? 0 : 1];
    const float forWidth = isWidth ? 0 : Rectangle().Size().x;
    if (cached.forWidth != forWidth) {
        TextSettings settings = Settings({forWidth, 0});
        if (isWidth) settings.wrap = false;
        const Vector2 size = m_layout.Measure(ShownText(), settings);
        cached = {forWidth, isWidth ? size.x : size.y};
    }

    // The text has no minimum width, because its lines can be wrapped. Its minimum height is that of all its
    // lines.
    return {.min = isWidth ? -1 : cached.size, .preferred = cached.size, .flexible = -1};
}

Vector2 TextGraphic::SnapToPixel(Vector2 point) const {
    const Canvas* canvas = GetCanvas();
    if (!canvas || canvas->Mode() == CanvasMode::World) return point;
    const float pixelsPerUnit = canvas->ScaleFactor();
    return {std::round(point.x * pixelsPerUnit) / pixelsPerUnit,
            std::round(point.y * pixelsPerUnit) / pixelsPerUnit};
}

void TextGraphic::BuildMesh(VertexBuilder& builder) {
    SetSnapping(true);  // keeps the letters sharp, by aligning them with the screen's pixels
    ShownLayout();      // brings `m_layout` up to date

    // Draw the outline first, so that the letters cover its inner part.
    if (outlineWidth > 0) FillGlyphs(builder, outlineWidth);
    FillGlyphs(builder, /*outline=*/0);
}

/// Draws all letters of the text, or their outline if `outline` isn't 0. `outline` is its width in units.
void TextGraphic::FillGlyphs(VertexBuilder& builder, float outline) {
    const float pixelsPerUnit = PixelDensity();
    const bool isOutline = outline > 0;
    const engine::Colour baseColour = isOutline ? outlineColour.value : TextColour();
    const Canvas* canvas = GetCanvas();
    const bool isInWorld = canvas && canvas->Mode() == CanvasMode::World;

    GlyphLook look{.pixels = fontSize * pixelsPerUnit, .outline = outline * pixelsPerUnit};
    uint32_t packedColour = 0;
    int currentSpan = -1;
    Underline underline(builder, fontSize, pixelsPerUnit);
    for (const TextLayout::Glyph& glyph : m_layout.Glyphs()) {
        // A span is a part of the text that has the same style.
        const TextSpan& span = m_layout.Spans()[glyph.span];
        if (glyph.span != currentSpan) {
            currentSpan = glyph.span;
            look.slanted = span.italic;
            packedColour = PackColour(isOutline ? baseColour : LetterColour(span, baseColour));
        }

        if (span.underlined && !isOutline) {
            const TextLayout::Character& character =
                m_layout.Characters()[static_cast<size_t>(glyph.character)];
            underline.Add(character, glyph.position.y, packedColour);
        } else {
            underline.End();
        }
        DrawGlyph(builder, glyph, look, pixelsPerUnit, isInWorld, packedColour);
    }
    underline.End();
}

}  // namespace engine::ui
