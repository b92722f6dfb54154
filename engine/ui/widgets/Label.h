#pragma once

#include <algorithm>
#include <string>

#include "engine/base/Event.h"
#include "engine/ui/Graphic.h"
#include "engine/ui/text/TextLayout.h"

namespace engine::ui {

/// The base of both labels: a text in its rectangle.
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
    /// Whether <b>, <i>, <u> and <color=#RRGGBB> are markup or text.
    bool Markup() const { return markup; }
    void SetMarkup(bool value) { Change(markup, value); }
    /// A line of this width around the letters; 0 for none.
    float OutlineWidth() const { return outlineWidth; }
    void SetOutline(float width, engine::Colour colour);
    /// None is the client's typeface.
    void SetFamily(const FontFamily* family) { Change(m_family, family); }

    /// Before the text is laid out anew, for whatever reason.
    Event<> OnGeometryChanged;

    /// What is shown, as it is laid out now.
    const TextLayout& ShownLayout();
    /// For laying out any other text the way that this label does, in a rectangle of this size.
    TextSettings Settings(Vector2 extents) const;
    /// Units of a layout to one unit of the rectangle. They are the same here: layouts hold at every scale.
    float PixelsPerUnit() const { return 1; }
    /// The nearest point of the rectangle's space that lies on a whole pixel of the screen.
    Vector2 SnapToPixel(Vector2 point) const;

    void MarkVertices() override;
    void OnResized() override;
    float FinestDensity() const override { return LargestPicture / std::max<float>(fontSize, 1); }
    SizeWish Wish(Axis axis) override;

    BOOST_DESCRIBE_CLASS(TextGraphic, (Graphic), (OnGeometryChanged), (),
                         (text, fontSize, bold, markup, wrap, truncate, lineSpacing, alignment, outlineWidth,
                          outlineColour))

protected:
    void Fill(VertexBuilder& builder) override;
    bool UsesAtlas() const override { return true; }
    /// What is laid out for Text(); a label that understands more markup turns it into ours.
    virtual std::string ShownText() const { return text; }
    /// Of letters that no markup colours.
    virtual engine::Colour Ink() const { return colour; }

private:
    template <typename T>
    void Change(T& field, T value) {
        if (field == value) return;
        field = value;
        MarkText();
    }
    void MarkText();
    void FillGlyphs(VertexBuilder& builder, float outline);

    std::string text;
    TextSize fontSize;
    bool bold = false, markup = true, wrap = true;
    /// Leaves out lines that don't fit the height.
    bool truncate = false;
    float lineSpacing = 1;
    TextAlignment alignment = TextAlignment::UpperLeft;
    float outlineWidth = 0;
    Paint outlineColour{engine::Colour::Black()};

    const FontFamily* m_family = nullptr;
    TextLayout m_layout;
    /// For which it was laid out.
    Vector2 m_size;
    bool m_stale = true;
    /// How wide and how high the text wants to be, and for which width of the rectangle.
    struct Measured {
        float width = NAN, size = 0;
    } m_measured[2];
};

class Label : public TextGraphic {
public:
    BOOST_DESCRIBE_CLASS(Label, (TextGraphic), (), (), ())
};

/// A label whose typeface has a colour of its own, so that code may fade and tint it without knowing the
/// theme: with a white Colour() the letters look as its template wants them. Markup overrules both.
class RichLabel : public TextGraphic {
public:
    BOOST_DESCRIBE_CLASS(RichLabel, (TextGraphic), (), (), (ink))

protected:
    engine::Colour Ink() const override { return colour.value * ink.value; }

private:
    Paint ink;
};

}  // namespace engine::ui
