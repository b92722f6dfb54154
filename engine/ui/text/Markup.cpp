#include "engine/ui/text/Markup.h"

#include <charconv>

#include "engine/base/Text.h"

namespace engine::ui {

namespace {

/// The kinds of tags; `KindCount` is their number.
enum Kind { Bold, Italic, Underlined, Coloured, KindCount };

/// Keeps the current style while the tags of a text are read.
struct StyleReader {
    /// The style of the text after the last tag.
    TextSpan style;
    /// For each open tag, the style before it. The closing tag restores that style.
    std::vector<TextSpan> open[KindCount];

    /// Applies a tag, given without its angle brackets. Returns false if it's unknown or closes a tag that
    /// isn't open.
    bool ApplyTag(std::string_view tag) {
        constexpr std::string_view ColourTag = "color=";
        if (tag.starts_with(ColourTag)) return BeginColour(tag.substr(ColourTag.size()));

        if (tag == "/b") return End(Bold);
        if (tag == "/i") return End(Italic);
        if (tag == "/u") return End(Underlined);
        if (tag == "/color") return End(Coloured);

        if (tag == "b") {
            Begin(Bold);
            style.bold = true;
        } else if (tag == "i") {
            Begin(Italic);
            style.italic = true;
        } else if (tag == "u") {
            Begin(Underlined);
            style.underlined = true;
        } else {
            return false;
        }
        return true;
    }

    /// Opens a colour tag. Returns false if `value` isn't a colour.
    bool BeginColour(std::string_view value) {
        const bool isQuoted = value.size() >= 2 && value.front() == '"' && value.back() == '"';
        if (isQuoted) value = value.substr(1, value.size() - 2);
        engine::Colour colour;
        if (!ReadHexColour(value, colour)) return false;

        Begin(Coloured);
        style.coloured = true;
        style.colour = colour;
        return true;
    }

    /// Remembers the current style for the closing tag. Call this before changing the style.
    void Begin(Kind kind) { open[kind].push_back(style); }
    /// Closes the last open tag of this kind; returns false if there is none. Restores only what that tag has
    /// changed, because tags of different kinds may overlap.
    bool End(Kind kind) {
        if (open[kind].empty()) return false;

        const TextSpan& before = open[kind].back();
        if (kind == Bold) style.bold = before.bold;
        if (kind == Italic) style.italic = before.italic;
        if (kind == Underlined) style.underlined = before.underlined;
        if (kind == Coloured) {
            style.coloured = before.coloured;
            style.colour = before.colour;
        }
        open[kind].pop_back();
        return true;
    }
};

/// Maximum length of a tag after its opening bracket.
constexpr size_t LongestTag = 24;

}  // namespace

bool ReadHexColour(std::string_view text, Colour& colour) {
    const bool hasOpacity = text.size() == 9;
    const bool hasValidLength = text.size() == 7 || hasOpacity;
    if (!hasValidLength || text[0] != '#') return false;

    uint32_t bits = 0;
    const char* end = text.data() + text.size();
    if (std::from_chars(text.data() + 1, end, bits, 16).ptr != end) return false;

    if (!hasOpacity) bits = bits << 8 | 0xFF;  // completely opaque
    const auto channel = [&](int shift) { return static_cast<float>(bits >> shift & 0xFF) / 255; };
    colour = {channel(24), channel(16), channel(8), channel(0)};
    return true;
}

MarkedText ReadMarkup(std::string_view text) {
    MarkedText result;
    result.spans.push_back({});
    StyleReader reader;
    // Where the text after the last tag begins. It's added to the result when the next tag is found.
    size_t textBegin = 0;
    const auto addTextUntil = [&](size_t end) {
        result.text += ToCodePoints(text.substr(textBegin, end - textBegin));
    };

    size_t bracket = text.find('<');
    while (bracket != std::string_view::npos) {
        const std::string_view afterBracket = text.substr(bracket + 1, LongestTag);
        const size_t tagLength = afterBracket.find('>');
        const bool isTag =
            tagLength != std::string_view::npos && reader.ApplyTag(afterBracket.substr(0, tagLength));
        if (!isTag) {
            // The bracket is shown as text.
            bracket = text.find('<', bracket + 1);
            continue;
        }

        addTextUntil(bracket);
        const size_t closingBracket = bracket + 1 + tagLength;
        textBegin = closingBracket + 1;

        // The text after the tag is a new span. If there's no text between two tags, they share a span.
        reader.style.begin = result.text.size();
        const bool isLastSpanEmpty = result.spans.back().begin == result.text.size();
        if (isLastSpanEmpty)
            result.spans.back() = reader.style;
        else
            result.spans.push_back(reader.style);

        bracket = text.find('<', textBegin);
    }
    addTextUntil(text.size());
    return result;
}

}  // namespace engine::ui
