#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "engine/base/Vector.h"

namespace engine::ui {

/// How one stretch of a text differs from its label's settings.
struct TextSpan {
    size_t begin = 0;
    bool bold = false, italic = false, underlined = false, coloured = false;
    Colour colour;
};

/// A text without its markup, and its stretches in order; the first begins at 0.
struct MarkedText {
    std::u32string text;
    std::vector<TextSpan> spans;
};

/// Reads <b>, <i>, <u> and <color=#RRGGBB> (also with quotes and with two digits more for the opacity). A
/// tag without its end holds to the end of the text; whatever else looks like a tag is text.
MarkedText ReadMarkup(std::string_view text);

/// "#RRGGBB" or "#RRGGBBAA"; false for anything else.
bool ReadHexColour(std::string_view text, Colour& colour);

}  // namespace engine::ui
