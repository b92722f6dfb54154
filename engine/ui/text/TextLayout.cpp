#include "engine/ui/text/TextLayout.h"

#include <unicode/brkiter.h>
#include <unicode/ubidi.h>
#include <unicode/uchar.h>
#include <unicode/utext.h>

#include <algorithm>
#include <cmath>

#include "engine/base/Text.h"

namespace engine::ui {

namespace {

uint64_t g_shapeCount = 0;

bool IsSpace(char32_t c) { return c == U' ' || c == U'\t' || c == 0x3000; }

/// Returns ICU's iterator for line breaks. All calls share one, because creating it takes longer than
/// breaking most texts. Only for the main thread, like the whole UI toolkit.
icu::BreakIterator* LineBreaker() {
    static icu::BreakIterator* breaker = [] {
        UErrorCode status = U_ZERO_ERROR;
        icu::BreakIterator* made = icu::BreakIterator::createLineInstance(icu::Locale::getChina(), status);
        return U_SUCCESS(status) ? made : nullptr;
    }();
    return breaker;
}

bool IsReadFromRightToLeft(char32_t character) {
    const UCharDirection direction = u_charDirection(static_cast<UChar32>(character));
    return direction == U_RIGHT_TO_LEFT || direction == U_RIGHT_TO_LEFT_ARABIC;
}

/// Converts a text to UTF-16, because ICU's positions count UTF-16 units.
icu::UnicodeString ToUtf16(const std::u32string& characters) {
    return icu::UnicodeString::fromUTF32(reinterpret_cast<const UChar32*>(characters.data()),
                                         static_cast<int32_t>(characters.size()));
}
int32_t Utf16Length(char32_t character) { return character > 0xFFFF ? 2 : 1; }

constexpr float TabWidth = 2;  // in multiples of the font size

/// Maximum number of combining marks that are placed on one letter; no script needs more than a few. Each
/// mark is placed above all others, so a stack of thousands would take seconds.
constexpr int MostMarks = 16;

}  // namespace

bool IsInvisible(char32_t c) {
    const bool isControlCharacter = c < 0x20 || (c >= 0x7F && c < 0xA0);
    if (isControlCharacter) return true;
    // No other invisible character comes before 0xAD, so most letters are checked quickly.
    return c >= 0xAD && (u_hasBinaryProperty(static_cast<UChar32>(c), UCHAR_DEFAULT_IGNORABLE_CODE_POINT) ||
                         u_hasBinaryProperty(static_cast<UChar32>(c), UCHAR_EMOJI_MODIFIER));
}

uint64_t TextLayout::ShapeCount() { return g_shapeCount; }

/// Lays out a text: calculates the positions of all its lines, characters and glyphs.
void TextLayout::Populate(std::string_view text, const TextSettings& settings) {
    ShapeAndBreak(text, settings);
    PositionCharacters(settings);
    PositionGlyphs(settings);
}

Vector2 TextLayout::Measure(std::string_view text, const TextSettings& settings) {
    ShapeAndBreak(text, settings);
    Vector2 size{0, LineHeight(settings) * static_cast<float>(m_lineStarts.size())};
    for (size_t line = 0; line < m_lineStarts.size(); ++line) size.x = std::max(size.x, WidthOf(line));
    return size;
}

/// Breaks the text into lines. If it isn't the same text as last time, shapes it first.
void TextLayout::ShapeAndBreak(std::string_view text, const TextSettings& settings) {
    const FontFamily* family = settings.family ? settings.family : &FontFamily::Default();
    const bool isAlreadyShaped = m_isShaped && text == m_source && family == m_family &&
                                 settings.bold == m_bold && settings.markup == m_markup;
    if (!isAlreadyShaped) {
        m_source = text;
        m_family = family;
        m_bold = settings.bold;
        m_markup = settings.markup;
        m_isShaped = true;
        Shape(settings);
    }
    // The shaped text is valid for every font size, but its line breaks aren't.
    m_fontSize = settings.size;
    BreakLines(settings);
}

// --- Shaping

/// Finds the glyphs of the text in `m_source`, their widths, and where lines may break.
void TextLayout::Shape(const TextSettings& settings) {
    ++g_shapeCount;
    if (settings.markup) {
        m_marked = ReadMarkup(m_source);
    } else {
        m_marked.text = ToCodePoints(m_source);
        m_marked.spans.assign(1, TextSpan());
    }
    m_advances.assign(m_marked.text.size(), 0);
    m_shapedGlyphs.clear();
    FindDirections();

    const std::vector<TextSpan>& spans = m_marked.spans;
    for (size_t span = 0; span < spans.size(); ++span) {
        const bool isLast = span + 1 == spans.size();
        const size_t end = isLast ? m_marked.text.size() : spans[span + 1].begin;
        const bool bold = settings.bold || spans[span].bold;
        // Glyphs have only 16 bits for the index of their span. All later spans look like the last of these.
        const auto spanIndex = static_cast<uint16_t>(std::min<size_t>(span, UINT16_MAX));
        ShapeSpan(spans[span].begin, end, bold, spanIndex);
    }
    FindBreaks();
}

/// Shapes the characters of one span, in runs that have the same face and direction.
void TextLayout::ShapeSpan(size_t begin, size_t end, bool bold, uint16_t span) {
    for (size_t i = begin; i < end;) {
        const char32_t character = m_marked.text[i];
        if (character == U'\t') m_advances[i] = TabWidth;  // a tab is invisible, but has a width
        if (IsInvisible(character)) {
            ++i;
            continue;
        }

        FontFace& face = m_family->FaceFor(character, bold);
        const size_t runEnd = FindRunEnd(i, end, face, bold);
        ShapeRun(i, runEnd, face, span);
        i = runEnd;
    }
}

/// Returns the end of the characters that can be shaped together with the one at `begin`, with the same face
/// and in the same direction.
size_t TextLayout::FindRunEnd(size_t begin, size_t end, const FontFace& face, bool bold) const {
    int marksInARow = 0;
    for (size_t i = begin + 1; i < end; ++i) {
        const char32_t character = m_marked.text[i];
        if (IsInvisible(character)) return i;

        // Combining marks, such as accents, are placed on the letter before them.
        const bool isMark = u_getCombiningClass(static_cast<UChar32>(character)) != 0;
        marksInARow = isMark ? marksInARow + 1 : 0;
        // Marks beyond `MostMarks` begin a new run, because it would take too long to stack them all.
        if (marksInARow > MostMarks || IsRightToLeft(i) != IsRightToLeft(begin)) return i;

        // A mark stays with its letter, even if another face comes first for the mark alone.
        const bool staysWithLetter = isMark && face.Has(character);
        if (!staysWithLetter && &m_family->FaceFor(character, bold) != &face) return i;
    }
    return end;
}

/// Shapes characters that have the same face and direction.
void TextLayout::ShapeRun(size_t begin, size_t end, FontFace& face, uint16_t span) {
    m_run.clear();
    face.Shape(std::u32string_view(m_marked.text).substr(begin, end - begin), IsRightToLeft(begin), m_run);

    // Several glyphs can belong to one character, such as a letter and its accent. `pen` is the distance from
    // the left edge of that character.
    float pen = 0;
    uint32_t previousCharacter = UINT32_MAX;
    for (const ShapedGlyph& glyph : m_run) {
        if (glyph.character != previousCharacter) pen = 0;
        previousCharacter = glyph.character;

        const size_t character = begin + glyph.character;
        m_shapedGlyphs.push_back(
            {&face, glyph.glyph, static_cast<int>(character), pen + glyph.x, glyph.y, span});
        pen += glyph.advance;
        m_advances[character] += glyph.advance;
    }
}

/// Sets `m_canBreakBefore`: for each character, whether a line may begin there.
void TextLayout::FindBreaks() {
    const std::u32string& characters = m_marked.text;
    m_canBreakBefore.assign(characters.size() + 1, 0);
    icu::BreakIterator* breaker = LineBreaker();
    if (!breaker || characters.empty()) return;

    const icu::UnicodeString utf16 = ToUtf16(characters);
    breaker->setText(utf16);
    // Find the character at each break. `position` and `lineBreak` count UTF-16 units, `character` counts
    // code points.
    int32_t position = 0;
    size_t character = 0;
    for (int32_t lineBreak = breaker->first(); lineBreak != icu::BreakIterator::DONE;
         lineBreak = breaker->next()) {
        while (position < lineBreak && character < characters.size()) {
            position += Utf16Length(characters[character]);
            ++character;
        }
        m_canBreakBefore[character] = 1;
    }
}

/// Sets `m_directionLevels`, which tell the direction of each character. They stay empty if the whole text is
/// read from left to right.
void TextLayout::FindDirections() {
    m_directionLevels.clear();
    if (std::ranges::none_of(m_marked.text, IsReadFromRightToLeft)) return;

    const icu::UnicodeString utf16 = ToUtf16(m_marked.text);
    const std::unique_ptr<UBiDi, decltype(&ubidi_close)> paragraph(ubidi_open(), &ubidi_close);
    UErrorCode status = U_ZERO_ERROR;
    ubidi_setPara(paragraph.get(), utf16.getBuffer(), utf16.length(), UBIDI_DEFAULT_LTR,
                  /*embeddingLevels=*/nullptr, &status);
    const UBiDiLevel* level = ubidi_getLevels(paragraph.get(), &status);
    if (U_FAILURE(status)) return;

    // Odd levels are read from right to left. There's a level for each UTF-16 unit: keep the first one of
    // each character.
    for (const char32_t character : m_marked.text) {
        m_directionLevels.push_back(*level);
        level += Utf16Length(character);
    }
}

// --- Lines

/// Sets `m_lineStarts`, the index of the first character of each line.
void TextLayout::BreakLines(const TextSettings& settings) {
    const std::u32string& characters = m_marked.text;
    const int count = static_cast<int>(characters.size());
    // Despite rounding, a text must fit into the width that was measured for it.
    constexpr float Tolerance = 1e-3f;
    const float fontSize = std::max(m_fontSize, 1e-3f);  // never divide by 0
    // In multiples of the font size, like the characters' advances.
    const float width = settings.wrap ? std::max(settings.extents.x, 0.0f) / fontSize + Tolerance : INFINITY;
    m_lineStarts.assign(1, 0);
    for (int start = 0; start < count;) {
        const int nextStart = FindNextLineStart(start, width);
        // After a line feed at the end of the text, there's one more line, which is empty.
        const bool hasNextLine = nextStart < count || characters[static_cast<size_t>(nextStart) - 1] == U'\n';
        if (hasNextLine) m_lineStarts.push_back(nextStart);
        start = nextStart;
    }
}

/// Returns the index where the next line begins. `width` is in multiples of the font size. A word that is
/// longer than a line is split.
int TextLayout::FindNextLineStart(int lineStart, float width) const {
    const int count = static_cast<int>(m_marked.text.size());
    float x = 0;
    int lastBreak = lineStart;
    for (int i = lineStart; i < count; ++i) {
        const char32_t character = m_marked.text[static_cast<size_t>(i)];
        if (character == U'\n') return i + 1;
        if (m_canBreakBefore[static_cast<size_t>(i)]) lastBreak = i;

        const float advance = m_advances[static_cast<size_t>(i)];
        x += advance;
        // Only spaces, and characters without a width, may lie beyond the end of the line.
        const bool mustFit = !IsSpace(character) && advance > 0;
        // Each line has at least one character, however narrow the rectangle is.
        const bool isFirst = i == lineStart;
        if (x > width && mustFit && !isFirst) return lastBreak > lineStart ? lastBreak : i;
    }
    return count;
}

/// Returns the width of a line. Spaces at the end of a wrapped line don't count.
float TextLayout::WidthOf(size_t line) const {
    const std::u32string& characters = m_marked.text;
    const int begin = m_lineStarts[line], count = static_cast<int>(characters.size());
    int end = line + 1 < m_lineStarts.size() ? m_lineStarts[line + 1] : count;
    const bool isWrapped = end < count && characters[static_cast<size_t>(end) - 1] != U'\n';
    while (isWrapped && end > begin && IsSpace(characters[static_cast<size_t>(end) - 1])) --end;
    float width = 0;
    for (int i = begin; i < end; ++i) width += m_advances[static_cast<size_t>(i)];
    return width * m_fontSize;
}

float TextLayout::LineHeight(const TextSettings& settings) const {
    return (m_family->Ascent() + m_family->Descent()) * m_fontSize * settings.lineSpacing;
}

/// Returns how many lines fit into the rectangle, but at least one. With `keepOverflow`, returns the number
/// of all lines.
size_t TextLayout::CountLinesToKeep(const TextSettings& settings) const {
    const float height = LineHeight(settings);
    if (settings.keepOverflow || !(height > 0)) return m_lineStarts.size();

    // Despite rounding, a text must fit into the height that was measured for it.
    constexpr float Tolerance = 0.01f;
    const auto fitting = static_cast<size_t>(std::max(0.0f, (settings.extents.y + Tolerance) / height));
    return std::clamp<size_t>(fitting, 1, m_lineStarts.size());
}

/// Sets `m_visualOrder`, the order of a line's characters from left to right. The line goes from `begin` to
/// `end`.
void TextLayout::FindVisualOrder(int begin, int end) {
    m_visualOrder.clear();
    if (m_directionLevels.empty()) return;

    std::vector<UBiDiLevel> levels(m_directionLevels.begin() + begin, m_directionLevels.begin() + end);
    // Treat spaces at the end of the line as text that is read from left to right, which is level 0. This
    // places them at the right end, where they may extend beyond the rectangle.
    for (int i = end; i > begin && IsSpace(m_marked.text[static_cast<size_t>(i) - 1]); --i)
        levels[static_cast<size_t>(i - begin) - 1] = 0;
    m_visualOrder.resize(levels.size());
    ubidi_reorderVisual(levels.data(), end - begin, m_visualOrder.data());
}

/// Sets the positions of all lines and characters, and the size of the text.
void TextLayout::PositionCharacters(const TextSettings& settings) {
    const int count = static_cast<int>(m_marked.text.size());
    const size_t lineCount = CountLinesToKeep(settings);
    const float lineHeight = LineHeight(settings);
    const float textHeight = lineHeight * static_cast<float>(lineCount);

    // `left` and `top`: edges of the rectangle, relative to its pivot.
    const float left = -settings.pivot.x * settings.extents.x;
    const float top = (1 - settings.pivot.y) * settings.extents.y;
    const Vector2 alignment = AlignmentPivot(settings.alignment);
    const float spaceAbove = (1 - alignment.y) * (settings.extents.y - textHeight);
    const float firstLineTop = top - spaceAbove;

    m_lines.clear();
    m_characters.clear();
    m_size = {0, textHeight};
    for (size_t line = 0; line < lineCount; ++line) {
        const int begin = m_lineStarts[line];
        const int end = line + 1 < m_lineStarts.size() ? m_lineStarts[line + 1] : count;
        const float width = WidthOf(line);
        const float lineTop = firstLineTop - lineHeight * static_cast<float>(line);
        m_size.x = std::max(m_size.x, width);
        m_lines.push_back({begin, lineHeight, lineTop});

        // Place the characters from left to right, which may not be their order in the text.
        float x = left + alignment.x * (settings.extents.x - width);
        m_characters.resize(static_cast<size_t>(end));
        FindVisualOrder(begin, end);
        for (int i = begin; i < end; ++i) {
            // `m_visualOrder` is empty if the characters are in their order from left to right already.
            const int index =
                m_visualOrder.empty() ? i : begin + m_visualOrder[static_cast<size_t>(i - begin)];
            const auto character = static_cast<size_t>(index);
            const float advance = m_advances[character] * m_fontSize;
            m_characters[character] = {x, lineTop, advance};
            x += advance;
        }

        // Add the entry for the end of the text.
        const bool isLast = line + 1 == lineCount;
        if (isLast) m_characters.push_back({x, lineTop, 0});
    }
}

/// Places the glyphs on the baselines of their lines. The characters must have their positions already.
void TextLayout::PositionGlyphs(const TextSettings& settings) {
    // Half of the additional line spacing goes above the letters.
    const float ascent = m_family->Ascent(), descent = m_family->Descent();
    const float topToBaseline =
        (LineHeight(settings) - (ascent + descent) * m_fontSize) / 2 + ascent * m_fontSize;

    m_glyphs.clear();
    for (const Shaped& glyph : m_shapedGlyphs) {
        // Characters on lines that don't fit into the rectangle have no position.
        const bool isLeftOut = glyph.character >= CharacterCount();
        if (isLeftOut) continue;

        const Character& character = m_characters[static_cast<size_t>(glyph.character)];
        const Vector2 position{character.x + glyph.x * m_fontSize,
                               character.y - topToBaseline + glyph.y * m_fontSize};
        m_glyphs.push_back({glyph.face, glyph.glyph, glyph.character, position, glyph.span});
    }
}

/// Returns the index of the line with this character.
int TextLayout::LineOf(int character) const {
    const auto nextLine = std::upper_bound(m_lines.begin(), m_lines.end(), character,
                                           [](int value, const Line& line) { return value < line.start; });
    return std::max(0, static_cast<int>(nextLine - m_lines.begin()) - 1);
}

float TextLayout::CaretX(int character) const {
    // At the end of the text, the caret stands after the last character instead of before the next one.
    const int last = std::max(CharacterCount() - 1, 0);
    const bool isAfterLast = character > last;
    const auto neighbour = static_cast<size_t>(std::min(character, last));

    // A character ends at its right edge. But if it's read from right to left, it begins there.
    const bool isAtRightEdge = isAfterLast != IsRightToLeft(neighbour);
    return m_characters[neighbour].x + (isAtRightEdge ? m_characters[neighbour].width : 0);
}

std::vector<Rectangle> TextLayout::RangeRectangles(int first, int count) const {
    std::vector<Rectangle> rectangles;
    const int end = std::min(first + count, CharacterCount());
    for (int i = std::max(first, 0); i < end;) {
        const auto line = static_cast<size_t>(LineOf(i));
        const int lineEnd = line + 1 < m_lines.size() ? m_lines[line + 1].start : CharacterCount();
        const int endOnLine = std::min(end, lineEnd);
        const float top = m_characters[static_cast<size_t>(i)].y, height = m_lines[line].height;

        // The first character isn't always the leftmost one.
        float left = INFINITY, right = -INFINITY;
        for (; i < endOnLine; ++i) {
            const Character& character = m_characters[static_cast<size_t>(i)];
            left = std::min(left, character.x);
            right = std::max(right, character.x + character.width);
        }
        rectangles.push_back({left, top - height, right - left, height});
    }
    return rectangles;
}

}  // namespace engine::ui
