#pragma once

#include <boost/describe.hpp>
#include <string>
#include <string_view>
#include <vector>

#include "engine/base/Vector.h"
#include "engine/ui/text/FontFamily.h"
#include "engine/ui/text/Markup.h"

namespace engine::ui {

BOOST_DEFINE_ENUM_CLASS(TextAlignment, UpperLeft, UpperCentre, UpperRight, MiddleLeft, MiddleCentre,
                        MiddleRight, LowerLeft, LowerCentre, LowerRight)

/// Returns the point of the rectangle that texts are aligned to, such as (0, 1) for UpperLeft.
constexpr Vector2 AlignmentPivot(TextAlignment alignment) {
    // The values of TextAlignment are in rows of three, from the upper left to the lower right.
    const int index = static_cast<int>(alignment);
    const int column = index % 3, row = index / 3;
    return {static_cast<float>(column) / 2, 1 - static_cast<float>(row) / 2};
}

/// Everything that determines the position of a text's characters, apart from the text itself.
struct TextSettings {
    const FontFamily* family = nullptr;  // null means FontFamily::Default()
    float size = 16;
    bool bold = false;
    bool markup = false;
    bool wrap = true;
    float lineSpacing = 1;
    TextAlignment alignment = TextAlignment::UpperLeft;
    /// `extents`: size of the rectangle for the text. `pivot`: the point of the rectangle that all positions
    /// are relative to, from (0, 0) at the lower left to (1, 1) at the upper right.
    Vector2 extents, pivot = {0, 1};
    /// Whether to keep lines that don't fit into the height of the rectangle.
    bool keepOverflow = true;
};

/// Returns whether a character is laid out without a glyph: line feeds, tabs, marks for the writing
/// direction, joiners and other control characters. Skin tones of emoji are invisible, too, because emoji are
/// drawn in the colour of the text.
bool IsInvisible(char32_t c);

/// Calculates the position of each character of a text within a rectangle. Positions are relative to the
/// rectangle's pivot; y points upwards.
///
/// Characters are code points. Line feeds count, markup doesn't. Characters are listed in the order of the
/// text, even where they are shown from right to left, as in Arabic and Hebrew.
///
/// After the last character, there's one more entry for the end of the text, so that a caret can be placed
/// there. That's why even an empty text has a line with a height.
///
/// Use the same layout again for other texts to reuse its memory. If only the rectangle changes, the text
/// isn't shaped again.
class TextLayout {
public:
    struct Line {
        /// Index of the first character.
        int start;
        float height, top;
    };
    struct Character {
        /// `x`: left edge of the character. `y`: top of its line.
        float x, y;
        float width;
    };
    struct Glyph {
        FontFace* face;
        uint32_t glyph;
        int character;
        /// The glyph's pen position on the baseline, relative to the pivot of the text's rectangle.
        Vector2 position;
        uint16_t span;
    };

    void Populate(std::string_view text, const TextSettings& settings);
    /// Returns the size that the text would have after Populate(). This is faster, because it doesn't
    /// calculate positions. The positions from the last Populate() are no longer valid afterwards, unless
    /// that call had the same text.
    Vector2 Measure(std::string_view text, const TextSettings& settings);

    const std::vector<Line>& Lines() const { return m_lines; }
    /// Returns all characters, and one more entry for the end of the text.
    const std::vector<Character>& Characters() const { return m_characters; }
    /// Returns the number of characters. Doesn't count the entry for the end of the text, nor lines that were
    /// left out because they don't fit into the rectangle.
    int CharacterCount() const { return static_cast<int>(m_characters.size()) - 1; }
    const std::vector<Glyph>& Glyphs() const { return m_glyphs; }
    const std::vector<TextSpan>& Spans() const { return m_marked.spans; }
    /// Returns the text without markup.
    const std::u32string& Text() const { return m_marked.text; }

    /// Returns the width of the widest line, and the height of all lines together.
    Vector2 Size() const { return m_size; }
    /// Returns the area of `count` characters, as one rectangle for each line.
    std::vector<Rectangle> RangeRectangles(int first, int count) const;
    int LineOf(int character) const;
    /// Returns the x position of a caret before this character; for CharacterCount(), after the last one. For
    /// a character that is read from right to left, "before" is its right edge.
    float CaretX(int character) const;

    /// Returns how often a text was shaped so far, in all layouts. For tests and benchmarks.
    static uint64_t ShapeCount();

private:
    struct Shaped {
        FontFace* face;
        uint32_t glyph;
        int character;
        float x, y;  // from the character's left edge
        uint16_t span;
    };

    void ShapeAndBreak(std::string_view text, const TextSettings& settings);
    void Shape(const TextSettings& settings);
    void ShapeSpan(size_t begin, size_t end, bool bold, uint16_t span);
    size_t FindRunEnd(size_t begin, size_t end, const FontFace& face, bool bold) const;
    void ShapeRun(size_t begin, size_t end, FontFace& face, uint16_t span);
    void FindBreaks();
    void FindDirections();
    bool IsRightToLeft(size_t character) const {
        return !m_directionLevels.empty() && m_directionLevels[character] % 2 != 0;
    }
    void BreakLines(const TextSettings& settings);
    int FindNextLineStart(int lineStart, float width) const;
    float WidthOf(size_t line) const;
    float LineHeight(const TextSettings& settings) const;
    size_t CountLinesToKeep(const TextSettings& settings) const;
    void FindVisualOrder(int begin, int end);
    void PositionCharacters(const TextSettings& settings);
    void PositionGlyphs(const TextSettings& settings);

    // The text that was shaped last, including its markup, and the settings that it was shaped with.
    std::string m_source;
    const FontFamily* m_family = nullptr;
    bool m_bold = false, m_markup = false;
    /// Whether any text has been shaped yet.
    bool m_isShaped = false;

    MarkedText m_marked;
    // The next four fields hold the shaped text, before it's broken into lines. Lengths are in multiples of
    // the font size.
    std::vector<float> m_advances;
    std::vector<uint8_t> m_canBreakBefore;  // whether a line may begin at this character
    std::vector<Shaped> m_shapedGlyphs;
    /// The bidirectional embedding level of each character. Odd levels are read from right to left. Empty if
    /// the whole text is read from left to right.
    std::vector<uint8_t> m_directionLevels;

    float m_fontSize = 0;
    /// Index of the first character of each line, including lines that don't fit into the rectangle.
    std::vector<int> m_lineStarts;
    std::vector<Line> m_lines;
    std::vector<Character> m_characters;
    std::vector<Glyph> m_glyphs;
    /// The glyphs of the run that ShapeRun() is shaping. Kept to reuse its memory.
    std::vector<ShapedGlyph> m_run;
    /// The characters of the current line in their order from left to right, as indices in that line. Empty
    /// if that's also their order in the text.
    std::vector<int> m_visualOrder;
    Vector2 m_size;
};

}  // namespace engine::ui
