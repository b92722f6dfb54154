#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

namespace engine::ui {

/// A glyph of a shaped text. Lengths are in multiples of the font size, so that a layout is valid at every
/// scale.
struct ShapedGlyph {
    uint32_t glyph;
    /// Index of the first character that the glyph stands for, in the text passed to Shape().
    uint32_t character;
    float advance, x, y;
};

/// How to rasterise a glyph.
struct GlyphLook {
    /// The font size in pixels.
    float pixels = 16;
    /// How far the glyph is moved to the right, in quarters of a pixel.
    uint8_t phase = 0;
    bool slanted = false;
    /// Width of the outline in pixels. If it isn't 0, the filled glyph is drawn larger by this width on all
    /// sides. Draw the normal glyph over it to get a letter with an outline.
    float outline = 0;
};

/// A rasterised glyph: coverage from 0 to 255, rows from top to bottom. `left` and `top`: offset from the pen
/// position to the upper left corner, in pixels.
struct GlyphPicture {
    int left = 0, top = 0, width = 0, height = 0;
    std::vector<uint8_t> coverage;
};

/// One weight of one typeface.
class FontFace {
public:
    virtual ~FontFace() = default;

    /// Returns a small number that is unique to this face.
    uint32_t Id() const { return m_id; }
    /// Ascent() and Descent() return how far the font extends above and below the baseline, in multiples of
    /// the font size. Both are positive.
    float Ascent() const { return m_ascent; }
    float Descent() const { return m_descent; }

    virtual bool Has(char32_t character) const = 0;
    /// Shapes a text and appends its glyphs. They are in order from left to right, even if the text is read
    /// from right to left (`isRightToLeft`).
    virtual void Shape(std::u32string_view text, bool isRightToLeft, std::vector<ShapedGlyph>& glyphs) = 0;
    /// Rasterises a glyph. The result is empty if there's nothing to draw, as for a space.
    virtual GlyphPicture Draw(uint32_t glyph, const GlyphLook& look) = 0;

protected:
    FontFace();

    float m_ascent = 0.8f, m_descent = 0.2f;

private:
    uint32_t m_id;
};

/// Opens a font file. If it's missing or damaged, logs an error and returns null. `name` selects one of
/// several faces in the file.
std::unique_ptr<FontFace> OpenFontFace(const std::string& path, std::string_view name = {});

/// Creates a face that has all characters. Each is an empty box, half as wide as the font size. It stands for
/// characters that no font has, and is useful in tests because the width of any text is known.
std::unique_ptr<FontFace> MakeBoxFace();

}  // namespace engine::ui
