#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace outside {

/// Lower-case digits, two for each byte.
std::string ToHex(const unsigned char* bytes, size_t size);
/// As ToHex writes them.
std::string Md5(std::string_view bytes);
std::string Sha256(std::string_view bytes);

std::string ToBase64(std::string_view bytes);
/// None for a text that is no Base64.
std::optional<std::string> FromBase64(std::string_view text);

}  // namespace outside
