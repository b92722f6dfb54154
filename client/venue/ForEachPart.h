#pragma once

#include <algorithm>
#include <string_view>

/// Removes the part before the first separator from `text`, together with the separator, and returns it.
/// Without a separator, the whole text is the part.
inline std::string_view TakePart(std::string_view& text, char separator) {
    const size_t end = std::min(text.find(separator), text.size());
    const std::string_view part = text.substr(0, end);
    text.remove_prefix(std::min(end + 1, text.size()));
    return part;
}

/// Calls `take` with each part of `text` between separators. Copies no text, so that tables with thousands of
/// lines can be read within a frame.
template <typename Take>
void ForEachPart(std::string_view text, char separator, Take&& take) {
    for (;;) {
        const size_t end = text.find(separator);
        take(text.substr(0, end));

        const bool isLastPart = end == text.npos;
        if (isLastPart) return;
        text.remove_prefix(end + 1);
    }
}
