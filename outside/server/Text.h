#pragma once

#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace outside {

/// Returns whether two texts are equal, ignoring the case of ASCII letters, as for names of headers.
bool EqualsIgnoringCase(std::string_view a, std::string_view b);

using Headers = std::vector<std::pair<std::string, std::string>>;
/// Returns the value of the first header with this name, or an empty string.
std::string FindHeader(const Headers& headers, std::string_view name);

/// Returns the parts of `text` between the separators, including empty ones.
std::vector<std::string> Split(std::string_view text, char separator);

/// Decodes percent escapes: "%41" becomes "A". A percent sign without two hexadecimal digits stays.
/// `plusIsSpace`: whether "+" becomes a space, as in queries.
std::string DecodePercent(std::string_view text, bool plusIsSpace = false);

// The functions below expect UTF-8.

size_t CountCharacters(std::string_view text);
/// Returns the beginning of `text`, with at most `maxCount` characters.
std::string FirstCharacters(std::string_view text, size_t maxCount);
/// Returns `text` with a space in place of each line break and control character, and without the invisible
/// marks that change the writing direction.
std::string ToSingleLine(std::string_view text);
/// Returns the characters of `text` in lower case, for searching. Works for all scripts.
std::u32string ToLowerCase(const std::string& text);
/// Returns the characters of `text` in lower case, without spaces and invisible characters.
std::u32string VisibleLetters(const std::string& text);

}  // namespace outside
