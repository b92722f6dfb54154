#pragma once

#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace outside {

/// Equal but for the case of ASCII letters, as header names are.
bool SameName(std::string_view a, std::string_view b);

using Headers = std::vector<std::pair<std::string, std::string>>;
/// The first one of that name, or the empty text.
std::string FindHeader(const Headers& headers, std::string_view name);

/// The parts between the separators, empty ones included.
std::vector<std::string> Split(std::string_view text, char separator);

/// Turns "%41" into "A" and, in queries, "+" into a blank. A percent sign without two digits stays.
std::string DecodePercent(std::string_view text, bool query = false);

// For texts of UTF-8.

size_t CountLetters(std::string_view text);
/// As many of its first letters.
std::string FirstLetters(std::string_view text, size_t most);
/// With a blank in place of each line break and control character, and without marks that change the
/// direction of what follows.
std::string OnOneLine(std::string_view text);
/// For searching: its letters, with capital ones of any script as small ones.
std::u32string InSmallLetters(const std::string& text);
/// The same without blanks, and without letters that nobody sees.
std::u32string VisibleLetters(const std::string& text);

}  // namespace outside
