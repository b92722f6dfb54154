#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "engine/base/Vector.h"

namespace engine::ui {

/// The style that markup gives to a part of a text. It applies from `begin` to the start of the next span.
struct TextSpan {
    size_t begin = 0;
    bool bold = false, italic = false, underlined = false, coloured = false;
    Colour colour;
};

/// A text without its markup, and the styles of its parts, in order. The first span begins at 0.
struct MarkedText {
    std::u32string text;
    std::vector<TextSpan> spans;
};

/// Interprets the tags <b>, <i>, <u> and <color=#RRGGBB>. The colour can be in quotes, and can have two more
/// digits for the opacity. A tag that isn't closed applies to the rest of the text. Unknown tags are shown as
/// text.
MarkedText ReadMarkup(std::string_view text);

/// Reads a colour like "#RRGGBB" or "#RRGGBBAA". Returns false if the text is anything else.
bool ReadHexColour(std::string_view text, Colour& colour);

}  // namespace engine::ui
