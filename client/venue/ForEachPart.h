#pragma once

#include <string_view>

/// Calls `take` with each part of `text` between separators. Copies no text, so that tables with thousands of
/// lines can be read within a frame.
template <typename Take>
void ForEachPart(std::string_view text, char separator, Take&& take) {
    for (size_t end = 0; end != text.npos; text.remove_prefix(end == text.npos ? text.size() : end + 1)) {
        end = text.find(separator);
        take(text.substr(0, end));
    }
}
