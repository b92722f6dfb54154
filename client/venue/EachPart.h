#pragma once

#include <string_view>

/// Hands over what stands between separators, one after the other and without a copy: for tables of thousands
/// of lines that are read within a frame.
template <typename Take>
void EachPart(std::string_view text, char separator, Take&& take) {
    for (size_t end = 0; end != text.npos; text.remove_prefix(end == text.npos ? text.size() : end + 1)) {
        end = text.find(separator);
        take(text.substr(0, end));
    }
}
