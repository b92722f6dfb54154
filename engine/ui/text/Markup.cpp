#include "engine/ui/text/Markup.h"

#include <charconv>

#include "engine/base/Text.h"

namespace engine::ui {

namespace {

enum Kind { Bold, Italic, Underlined, Coloured, Kinds };

struct Reader {
    TextSpan look;
    /// For each open tag, the style before it. The closing tag restores that style.
    std::vector<TextSpan> open[Kinds];

    /// Applies a tag, given without its angle brackets. Returns false if it's unknown or closes a tag that
    /// isn't open.
    bool ApplyTag(std::string_view tag) {
        if (tag == "b") return Begin(Bold, [&] { look.bold = true; });
        if (tag == "i") return Begin(Italic, [&] { look.italic = true; });
        if (tag == "u") return Begin(Underlined, [&] { look.underlined = true; });
        if (tag.starts_with("color=")) {
            tag.remove_prefix(6);
            if (tag.size() >= 2 && tag.front() == '"' && tag.back() == '"')
                tag = tag.substr(1, tag.size() - 2);
            engine::Colour colour;
            if (!ReadHexColour(tag, colour)) return false;
            return Begin(Coloured, [&] {
                look.coloured = true;
                look.colour = colour;
            });
        }
        if (tag == "/b") return End(Bold);
        if (tag == "/i") return End(Italic);
        if (tag == "/u") return End(Underlined);
        if (tag == "/color") return End(Coloured);
        return false;
    }

    template <typename Change>
    bool Begin(Kind kind, Change&& change) {
        open[kind].push_back(look);
        change();
        return true;
    }
    /// Closes the last open tag of this kind; returns false if there is none. Restores only what that tag has
    /// changed, because tags of different kinds may overlap.
    bool End(Kind kind) {
        if (open[kind].empty()) return false;
        const TextSpan& before = open[kind].back();
        if (kind == Bold) look.bold = before.bold;
        if (kind == Italic) look.italic = before.italic;
        if (kind == Underlined) look.underlined = before.underlined;
        if (kind == Coloured) {
            look.coloured = before.coloured;
            look.colour = before.colour;
        }
        open[kind].pop_back();
        return true;
    }
};

constexpr size_t LongestTag = 24;

}  // namespace

bool ReadHexColour(std::string_view text, Colour& colour) {
    if ((text.size() != 7 && text.size() != 9) || text[0] != '#') return false;
    uint32_t bits = 0;
    const char* end = text.data() + text.size();
    if (std::from_chars(text.data() + 1, end, bits, 16).ptr != end) return false;
    if (text.size() == 7) bits = bits << 8 | 0xFF;
    const auto channel = [&](int shift) { return static_cast<float>(bits >> shift & 0xFF) / 255; };
    colour = {channel(24), channel(16), channel(8), channel(0)};
    return true;
}

MarkedText ReadMarkup(std::string_view text) {
    MarkedText result;
    result.spans.push_back({});
    Reader reader;
    size_t begin = 0;
    const auto take = [&](size_t end) { result.text += ToCodePoints(text.substr(begin, end - begin)); };
    for (size_t at = text.find('<'); at != std::string_view::npos; at = text.find('<', at + 1)) {
        const size_t length = text.substr(at + 1, LongestTag).find('>');
        if (length == std::string_view::npos || !reader.ApplyTag(text.substr(at + 1, length))) continue;
        take(at);
        begin = at + length + 2;
        reader.look.begin = result.text.size();
        if (result.spans.back().begin == result.text.size())
            result.spans.back() = reader.look;
        else
            result.spans.push_back(reader.look);
        at = begin - 1;
    }
    take(text.size());
    return result;
}

}  // namespace engine::ui
