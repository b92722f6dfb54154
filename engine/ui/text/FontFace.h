#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

namespace engine::ui {

/// One glyph of a shaped run. Lengths count in font sizes, so that a layout holds at every scale.
struct ShapedGlyph {
    uint32_t glyph;
    /// The first character that it stands for, counted from the run's start.
    uint32_t character;
    float advance, x, y;
};

/// How a glyph is wanted: its size on the screen and what is done to its outline.
struct GlyphLook {
    float pixels = 16;
    /// Quarters of a pixel that it lies right of a whole one.
    uint8_t phase = 0;
    bool slanted = false;
    /// Width of a line around the glyph in pixels; 0 draws the glyph itself.
    float outline = 0;
};

/// Coverage, 0 to 255, rows from the top. `left` and `top` lead from the pen to the picture's upper left
/// corner.
struct GlyphPicture {
    int left = 0, top = 0, width = 0, height = 0;
    std::vector<uint8_t> coverage;
};

/// One weight of one typeface.
class FontFace {
public:
    virtual ~FontFace() = default;

    /// A small number that no other face has.
    uint32_t Id() const { return m_id; }
    /// From the baseline up and down, in font sizes; both positive.
    float Ascent() const { return m_ascent; }
    float Descent() const { return m_descent; }

    virtual bool Has(char32_t character) const = 0;
    /// Appends the glyphs of `text` from left to right, also for one that is read to the left.
    virtual void Shape(std::u32string_view text, bool leftward, std::vector<ShapedGlyph>& glyphs) = 0;
    /// Empty for a glyph without ink.
    virtual GlyphPicture Draw(uint32_t glyph, const GlyphLook& look) = 0;

protected:
    FontFace();

    float m_ascent = 0.8f, m_descent = 0.2f;

private:
    uint32_t m_id;
};

/// Opens a font file. None, with a log line, when it is missing or damaged. `name` picks one of several faces
/// that share a file.
std::unique_ptr<FontFace> OpenFontFace(const std::string& path, std::string_view name = {});

/// Has every character, each as an empty box half as wide as the font is high: what a reader sees for a
/// missing glyph, and a font whose every length is known beforehand.
std::unique_ptr<FontFace> MakeBoxFace();

}  // namespace engine::ui
