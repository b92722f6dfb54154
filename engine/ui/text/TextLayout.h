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

/// The corner, edge or centre that texts of this alignment stick to: (0, 1) for UpperLeft.
constexpr Vector2 AlignmentPivot(TextAlignment alignment) {
    const int place = static_cast<int>(alignment);
    return {static_cast<float>(place % 3) / 2, 1 - static_cast<float>(place / 3) / 2};
}

/// All that decides where the characters of a text go.
struct TextSettings {
    const FontFamily* family = nullptr;  // none means FontFamily::Default()
    float size = 16;
    bool bold = false;
    bool markup = false;
    bool wrap = true;
    float lineSpacing = 1;
    TextAlignment alignment = TextAlignment::UpperLeft;
    /// The rectangle that the text goes into, and its point that the positions count from (0 to 1 on each
    /// axis).
    Vector2 extents, pivot = {0, 1};
    /// Also lines that reach below the rectangle.
    bool keepOutside = true;
};

/// What takes no room and shows nothing: line feeds, marks of the writing direction, joiners, other controls,
/// and shades of skin, since all signs have the text's colour.
bool Invisible(char32_t c);

/// Where the characters of a text stand, for a given rectangle. Positions count from the rectangle's pivot, y
/// grows upwards.
///
/// Characters are code points, a line feed included; markup isn't counted. They keep the order of the text
/// where some of them stand from right to left, as Arabic and Hebrew do. Behind the last one stands one
/// more entry that marks the text's end, so that a caret finds its place there, and even the empty text has a
/// line with a height. Filling one layout again and again reuses its memory; a new rectangle for the same
/// text shapes nothing.
class TextLayout {
public:
    struct Line {
        /// The first character.
        int start;
        float height, top;
    };
    struct Character {
        /// The left edge, and the top of its line.
        float x, y;
        float width;
    };
    struct Glyph {
        FontFace* face;
        uint32_t glyph;
        int character;
        /// The pen on the baseline.
        Vector2 position;
        uint16_t span;
    };

    void Populate(std::string_view text, const TextSettings& settings);
    /// The size that Populate() would come to, for less. What the layout holds stays, unless the text is
    /// another one.
    Vector2 Measure(std::string_view text, const TextSettings& settings);

    const std::vector<Line>& Lines() const { return m_lines; }
    /// One more than there are characters.
    const std::vector<Character>& Characters() const { return m_characters; }
    /// Without the end entry, and without what was left out below the rectangle.
    int CharacterCount() const { return static_cast<int>(m_characters.size()) - 1; }
    const std::vector<Glyph>& Glyphs() const { return m_glyphs; }
    const std::vector<TextSpan>& Spans() const { return m_marked.spans; }
    /// The text without markup.
    const std::u32string& Text() const { return m_marked.text; }

    /// Of the widest line, and of all lines together.
    Vector2 Size() const { return m_size; }
    /// The room that `count` characters take, one rectangle for each line that they touch.
    std::vector<Rectangle> Boxes(int first, int count) const;
    int LineOf(int character) const;
    /// Where a caret stands before the character, or behind the last one: at the right edge of one that runs
    /// leftward.
    float CaretAt(int character) const;

    /// How often any layout shaped a text anew; for those who promise not to.
    static uint64_t ShapeCount();

private:
    struct Shaped {
        FontFace* face;
        uint32_t glyph;
        int character;
        float x, y;  // from the character's left edge
        uint16_t span;
    };

    void Break(std::string_view text, const TextSettings& settings);
    void Shape(const TextSettings& settings);
    void ShapeRun(size_t begin, size_t end, FontFace& face, uint16_t span);
    void FindBreaks();
    void FindDirections();
    bool Leftward(size_t character) const { return !m_levels.empty() && m_levels[character] % 2 != 0; }
    void BreakLines(const TextSettings& settings);
    int LineEnd(int start, float width) const;
    float WidthOf(size_t line) const;
    float LineHeight(const TextSettings& settings) const;
    void FindOrder(int begin, int end);
    void Place(const TextSettings& settings);

    std::string m_source;
    const FontFamily* m_family = nullptr;
    bool m_bold = false, m_markup = false, m_filled = false;

    MarkedText m_marked;
    // In font sizes: the shaped text before it is broken into lines.
    std::vector<float> m_advances;
    std::vector<uint8_t> m_breaks;  // a line may begin at this character
    std::vector<Shaped> m_shaped;
    /// How deep each character lies in text of changing direction; odd ones stand from right to left. Empty
    /// where none does.
    std::vector<uint8_t> m_levels;

    float m_fontSize = 0;
    std::vector<int> m_starts;
    std::vector<Line> m_lines;
    std::vector<Character> m_characters;
    std::vector<Glyph> m_glyphs;
    std::vector<ShapedGlyph> m_run;
    /// Of a line: its characters from left to right. Empty for that of the text.
    std::vector<int> m_order;
    Vector2 m_size;
};

}  // namespace engine::ui
