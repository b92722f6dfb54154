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
    if (c < 0x20 || (c >= 0x7F && c < 0xA0)) return true;
    return c >= 0xAD && (u_hasBinaryProperty(static_cast<UChar32>(c), UCHAR_DEFAULT_IGNORABLE_CODE_POINT) ||
                         u_hasBinaryProperty(static_cast<UChar32>(c), UCHAR_EMOJI_MODIFIER));
}

uint64_t TextLayout::ShapeCount() { return g_shapeCount; }

void TextLayout::Populate(std::string_view text, const TextSettings& settings) {
    ShapeAndBreak(text, settings);
    PositionGlyphs(settings);
}

Vector2 TextLayout::Measure(std::string_view text, const TextSettings& settings) {
    ShapeAndBreak(text, settings);
    Vector2 size{0, LineHeight(settings) * static_cast<float>(m_starts.size())};
    for (size_t line = 0; line < m_starts.size(); ++line) size.x = std::max(size.x, WidthOf(line));
    return size;
}

/// Breaks the text into lines. If it isn't the same text as last time, shapes it first.
void TextLayout::ShapeAndBreak(std::string_view text, const TextSettings& settings) {
    const FontFamily* family = settings.family ? settings.family : &FontFamily::Default();
    const bool same = m_filled && text == m_source && family == m_family && settings.bold == m_bold &&
                      settings.markup == m_markup;
    if (!same) {
        m_source = text;
        m_family = family;
        m_bold = settings.bold;
        m_markup = settings.markup;
        m_filled = true;
        Shape(settings);
    }
    m_fontSize = settings.size;
    BreakLines(settings);
}

// --- Shaping

void TextLayout::Shape(const TextSettings& settings) {
    ++g_shapeCount;
    if (settings.markup) {
        m_marked = ReadMarkup(m_source);
    } else {
        m_marked.text = ToCodePoints(m_source);
        m_marked.spans.assign(1, TextSpan());
    }
    const std::u32string& characters = m_marked.text;
    m_advances.assign(characters.size(), 0);
    m_shaped.clear();
    FindDirections();
    for (size_t span = 0; span < m_marked.spans.size(); ++span) {
        const size_t end =
            span + 1 < m_marked.spans.size() ? m_marked.spans[span + 1].begin : characters.size();
        const bool bold = settings.bold || m_marked.spans[span].bold;
        for (size_t i = m_marked.spans[span].begin; i < end;) {
            if (characters[i] == U'\t') m_advances[i] = TabWidth;
            if (IsInvisible(characters[i])) {
                ++i;
                continue;
            }
            // Find the characters that can be shaped together, with the same face and in the same direction.
            // Combining marks stay with their letter.
            FontFace& face = m_family->FaceFor(characters[i], bold);
            const size_t begin = i++;
            for (int marks = 0; i < end && !IsInvisible(characters[i]); ++i) {
                const bool mark = u_getCombiningClass(static_cast<UChar32>(characters[i])) != 0;
                marks = mark ? marks + 1 : 0;
                if (marks > MostMarks || IsRightToLeft(i) != IsRightToLeft(begin)) break;
                if (!(mark && face.Has(characters[i])) && &m_family->FaceFor(characters[i], bold) != &face)
                    break;
            }
            ShapeRun(begin, i, face, static_cast<uint16_t>(std::min<size_t>(span, UINT16_MAX)));
        }
    }
    FindBreaks();
}

void TextLayout::ShapeRun(size_t begin, size_t end, FontFace& face, uint16_t span) {
    m_run.clear();
    face.Shape(std::u32string_view(m_marked.text).substr(begin, end - begin), IsRightToLeft(begin), m_run);
    float pen = 0;
    uint32_t cluster = UINT32_MAX;
    for (const ShapedGlyph& glyph : m_run) {
        if (glyph.character != cluster) pen = 0;
        cluster = glyph.character;
        const size_t character = begin + glyph.character;
        m_shaped.push_back({&face, glyph.glyph, static_cast<int>(character), pen + glyph.x, glyph.y, span});
        pen += glyph.advance;
        m_advances[character] += glyph.advance;
    }
}

void TextLayout::FindBreaks() {
    const std::u32string& characters = m_marked.text;
    m_breaks.assign(characters.size() + 1, 0);
    icu::BreakIterator* breaker = LineBreaker();
    if (!breaker || characters.empty()) return;
    const icu::UnicodeString units = ToUtf16(characters);
    breaker->setText(units);
    int32_t unit = 0;
    size_t character = 0;
    for (int32_t at = breaker->first(); at != icu::BreakIterator::DONE; at = breaker->next()) {
        for (; unit < at && character < characters.size(); ++character)
            unit += Utf16Length(characters[character]);
        m_breaks[character] = 1;
    }
}

void TextLayout::FindDirections() {
    m_levels.clear();
    const auto leftward = [](char32_t character) {
        const UCharDirection direction = u_charDirection(static_cast<UChar32>(character));
        return direction == U_RIGHT_TO_LEFT || direction == U_RIGHT_TO_LEFT_ARABIC;
    };
    if (std::ranges::none_of(m_marked.text, leftward)) return;
    const icu::UnicodeString units = ToUtf16(m_marked.text);
    const std::unique_ptr<UBiDi, decltype(&ubidi_close)> text(ubidi_open(), &ubidi_close);
    UErrorCode status = U_ZERO_ERROR;
    ubidi_setPara(text.get(), units.getBuffer(), units.length(), UBIDI_DEFAULT_LTR, nullptr, &status);
    const UBiDiLevel* levels = ubidi_getLevels(text.get(), &status);
    if (U_FAILURE(status)) return;
    for (const char32_t character : m_marked.text) {
        m_levels.push_back(*levels);
        levels += Utf16Length(character);
    }
}

// --- Lines

void TextLayout::BreakLines(const TextSettings& settings) {
    const std::u32string& characters = m_marked.text;
    const int count = static_cast<int>(characters.size());
    // Allow a little more than the given width: a text must fit into the width that was measured for it,
    // despite rounding.
    const float width =
        settings.wrap ? std::max(settings.extents.x, 0.0f) / std::max(m_fontSize, 1e-3f) + 1e-3f : INFINITY;
    m_starts.assign(1, 0);
    for (int start = 0; start < count;) {
        const int end = LineEnd(start, width);
        if (end < count || characters[static_cast<size_t>(end) - 1] == U'\n') m_starts.push_back(end);
        start = end;
    }
}

/// Returns the index where the next line begins. Spaces may extend beyond the end of a line. A word that is
/// longer than a line is split.
int TextLayout::LineEnd(int start, float width) const {
    const int count = static_cast<int>(m_marked.text.size());
    float x = 0;
    int lastBreak = start;
    for (int i = start; i < count; ++i) {
        const char32_t character = m_marked.text[static_cast<size_t>(i)];
        if (character == U'\n') return i + 1;
        if (m_breaks[static_cast<size_t>(i)]) lastBreak = i;
        x += m_advances[static_cast<size_t>(i)];
        if (x > width && !IsSpace(character) && i > start && m_advances[static_cast<size_t>(i)] > 0) {
            return lastBreak > start ? lastBreak : i;
        }
    }
    return count;
}

/// Returns the width of a line. Spaces at the end of a wrapped line don't count.
float TextLayout::WidthOf(size_t line) const {
    const std::u32string& characters = m_marked.text;
    const int begin = m_starts[line], count = static_cast<int>(characters.size());
    int end = line + 1 < m_starts.size() ? m_starts[line + 1] : count;
    const bool broken = end < count && characters[static_cast<size_t>(end) - 1] != U'\n';
    while (broken && end > begin && IsSpace(characters[static_cast<size_t>(end) - 1])) --end;
    float width = 0;
    for (int i = begin; i < end; ++i) width += m_advances[static_cast<size_t>(i)];
    return width * m_fontSize;
}

float TextLayout::LineHeight(const TextSettings& settings) const {
    return (m_family->Ascent() + m_family->Descent()) * m_fontSize * settings.lineSpacing;
}

void TextLayout::FindVisualOrder(int begin, int end) {
    m_order.clear();
    if (m_levels.empty()) return;
    std::vector<UBiDiLevel> levels(m_levels.begin() + begin, m_levels.begin() + end);
    // Treat spaces at the end of the line as text that is read from left to right. This places them at the
    // right end, where they may extend beyond the rectangle.
    for (int i = end; i > begin && IsSpace(m_marked.text[static_cast<size_t>(i) - 1]); --i)
        levels[static_cast<size_t>(i - begin) - 1] = 0;
    m_order.resize(levels.size());
    ubidi_reorderVisual(levels.data(), end - begin, m_order.data());
}

void TextLayout::PositionGlyphs(const TextSettings& settings) {
    const int count = static_cast<int>(m_marked.text.size());
    const float ascent = m_family->Ascent(), descent = m_family->Descent();
    const float height = LineHeight(settings);
    const Vector2 align = AlignmentPivot(settings.alignment);
    const float left = -settings.pivot.x * settings.extents.x,
                top = (1 - settings.pivot.y) * settings.extents.y;

    size_t lines = m_starts.size();
    if (!settings.keepOverflow && height > 0) {
        const auto fitting = static_cast<size_t>(std::max(0.0f, (settings.extents.y + 0.01f) / height));
        lines = std::clamp<size_t>(fitting, 1, lines);
    }
    const float firstTop = top - (1 - align.y) * (settings.extents.y - height * static_cast<float>(lines));

    m_lines.clear();
    m_characters.clear();
    m_size = {0, height * static_cast<float>(lines)};
    for (size_t line = 0; line < lines; ++line) {
        const int begin = m_starts[line], end = line + 1 < m_starts.size() ? m_starts[line + 1] : count;
        const float width = WidthOf(line);
        const float lineTop = firstTop - height * static_cast<float>(line);
        m_size.x = std::max(m_size.x, width);
        m_lines.push_back({begin, height, lineTop});
        float x = left + align.x * (settings.extents.x - width);
        m_characters.resize(static_cast<size_t>(end));
        FindVisualOrder(begin, end);
        for (int i = begin; i < end; ++i) {
            const auto character =
                static_cast<size_t>(m_order.empty() ? i : begin + m_order[static_cast<size_t>(i - begin)]);
            const float advance = m_advances[character] * m_fontSize;
            m_characters[character] = {x, lineTop, advance};
            x += advance;
        }
        if (line + 1 == lines) m_characters.push_back({x, lineTop, 0});
    }

    m_glyphs.clear();
    // Half of the additional line spacing goes above the letters.
    const float baseline = (height - (ascent + descent) * m_fontSize) / 2 + ascent * m_fontSize;
    for (const Shaped& glyph : m_shaped) {
        if (glyph.character >= CharacterCount()) continue;
        const Character& character = m_characters[static_cast<size_t>(glyph.character)];
        m_glyphs.push_back(
            {glyph.face,
             glyph.glyph,
             glyph.character,
             {character.x + glyph.x * m_fontSize, character.y - baseline + glyph.y * m_fontSize},
             glyph.span});
    }
}

int TextLayout::LineOf(int character) const {
    const auto after = std::upper_bound(m_lines.begin(), m_lines.end(), character,
                                        [](int value, const Line& line) { return value < line.start; });
    return std::max(0, static_cast<int>(after - m_lines.begin()) - 1);
}

float TextLayout::CaretX(int character) const {
    const int last = std::max(CharacterCount() - 1, 0);
    const auto beside = static_cast<size_t>(std::min(character, last));
    const bool behind = character > last;
    return m_characters[beside].x + (IsRightToLeft(beside) == behind ? 0 : m_characters[beside].width);
}

std::vector<Rectangle> TextLayout::RangeRectangles(int first, int count) const {
    std::vector<Rectangle> boxes;
    const int end = std::min(first + count, CharacterCount());
    for (int i = std::max(first, 0); i < end;) {
        const int line = LineOf(i);
        const int lineEnd = line + 1 < static_cast<int>(m_lines.size())
                                ? m_lines[static_cast<size_t>(line) + 1].start
                                : CharacterCount();
        const int last = std::min(end, lineEnd) - 1;
        const float height = m_lines[static_cast<size_t>(line)].height;
        float left = INFINITY, right = -INFINITY;
        const float top = m_characters[static_cast<size_t>(i)].y;
        for (; i <= last; ++i) {
            const Character& character = m_characters[static_cast<size_t>(i)];
            left = std::min(left, character.x);
            right = std::max(right, character.x + character.width);
        }
        boxes.push_back({left, top - height, right - left, height});
    }
    return boxes;
}

}  // namespace engine::ui
