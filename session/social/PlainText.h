#pragma once

#include <string>
#include <vector>

namespace Hotfix {

/// Returns the first `maxCharacters` characters of a player's text as a single line. Replaces line breaks and
/// control characters by spaces. Removes whitespace at both ends, and invisible characters that change the
/// text direction. Returns an empty string if there is only whitespace.
std::string OneLine(const std::string& text, size_t maxCharacters);

/// Returns `text` as a single line for a toast, cut to a width of `room` columns, with "…" if something is
/// missing. Chinese characters take two columns.
std::string ToastText(const std::string& text, size_t room = 24);
/// Returns a text for a toast: the first name, and the number of names if there are several.
std::string ToastText(const std::vector<std::string>& names);

}  // namespace Hotfix
