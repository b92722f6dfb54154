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

}  // namespace outside
