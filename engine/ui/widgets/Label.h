#pragma once

#include <algorithm>
#include <string>

#include "engine/base/Event.h"
#include "engine/ui/Graphic.h"
#include "engine/ui/text/TextLayout.h"

namespace engine::ui {

/// Base class of all labels. Shows a text in its rectangle.
class TextGraphic : public Graphic {
public:
    const std::string& Text() const { return text; }
    void SetText(std::string value);

    float FontSize() const { return fontSize; }
    void SetFontSize(float size) { Change(fontSize.value, size); }
    bool Bold() const { return bold; }
    void SetBold(bool value) { Change(bold, value); }
    TextAlignment Alignment() const { return alignment; }
    void SetAlignment(TextAlignment value) { Change(alignment, value); }
    bool Wrap() const { return wrap; }
    void SetWrap(bool value) { Change(wrap, value); }
    /// Whether <b>, <i>, <u> and <color=#RRGGBB> are used as markup. If false, they're shown as text.
    bool Markup() const { return markup; }
    void SetMarkup(bool value) { Change(markup, value); }
    /// Width of the outline around the letters; 0 means no outline.
    float OutlineWidth() const { return outlineWidth; }
    void SetOutline(float width, engine::Colour colour);
    /// Sets the fonts. Null means FontFamily::Default().
    void SetFamily(const FontFamily* family) { Change(m_family, family); }

    /// Raised before the text is laid out and drawn again, whatever the reason.
    Event<> OnGeometryChanged;

    /// Returns the layout of the shown text. Updates it first if necessary.
    const TextLayout& ShownLayout();
    /// Returns this label's settings, to lay out another text in the same way. `extents` is the size of the
    /// rectangle for that text.
    TextSettings Settings(Vector2 extents) const;
    /// Returns the factor from units of the rectangle to units of the layout. It's always 1, because a layout
    /// is valid at every scale.
    float PixelsPerUnit() const { return 1; }
    /// Returns the position nearest to `point` that lies on a whole pixel of the screen. Both are in the
    /// space of the label's rectangle. World canvases aren't aligned with the screen, so `point` itself is
    /// returned there.
    Vector2 SnapToPixel(Vector2 point) const;

    void InvalidateMesh() override;
    void OnResized() override;
    float MaxPixelDensity() const override { return LargestPicture / std::max<float>(fontSize, 1); }
    SizeHint MeasureSize(Axis axis) override;

    BOOST_DESCRIBE_CLASS(TextGraphic, (Graphic), (OnGeometryChanged), (),
                         (text, fontSize, bold, markup, wrap, truncate, lineSpacing, alignment, outlineWidth,
                          outlineColour))

protected:
    void BuildMesh(VertexBuilder& builder) override;
    bool UsesAtlas() const override { return true; }
    /// Returns the text to lay out. Override this to support other markup: convert it to the tags that
    /// Markup() lists.
    virtual std::string ShownText() const { return text; }
    /// Returns the colour of all letters that aren't coloured by markup.
    virtual engine::Colour TextColour() const { return colour; }

private:
    template <typename T>
    void Change(T& field, T value) {
        if (field == value) return;
        field = value;
        InvalidateText();
    }
    void InvalidateText();
    void FillGlyphs(VertexBuilder& builder, float outline);

    std::string text;
    TextSize fontSize;
    bool bold = false, markup = true, wrap = true;
    /// Whether to leave out lines that don't fit into the height.
    bool truncate = false;
    float lineSpacing = 1;
    TextAlignment alignment = TextAlignment::UpperLeft;
    float outlineWidth = 0;
    ThemeColour outlineColour{engine::Colour::Black()};

    const FontFamily* m_family = nullptr;
    TextLayout m_layout;
    /// Size of the rectangle that `m_layout` was made for.
    Vector2 m_layoutSize;
    bool m_isLayoutStale = true;
    /// Results of MeasureSize(), cached for each axis. `size`: the wanted width or height. `forWidth`: width
    /// of the label for which `size` was calculated, or 0 for the horizontal axis; NAN if nothing is cached.
    struct CachedHint {
        float forWidth = NAN, size = 0;
    } m_cachedHints[2];
};

class Label : public TextGraphic {
public:
    BOOST_DESCRIBE_CLASS(Label, (TextGraphic), (), (), ())
};

/// A label whose template sets a base colour, `ink`. The letters get this colour, multiplied by the label's
/// `colour`. So code can fade or tint the label without knowing its base colour: white leaves that unchanged.
/// Letters with a colour from markup keep that colour, but fade with the label.
class RichLabel : public TextGraphic {
public:
    BOOST_DESCRIBE_CLASS(RichLabel, (TextGraphic), (), (), (ink))

protected:
    engine::Colour TextColour() const override { return colour.value * ink.value; }

private:
    ThemeColour ink;
};

}  // namespace engine::ui
