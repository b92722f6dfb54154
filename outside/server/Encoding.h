#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace outside {

/// Returns the bytes as lower-case hexadecimal digits, two for each byte.
std::string ToHex(const unsigned char* bytes, size_t size);
/// The next two functions return the digest of `bytes` as lower-case hexadecimal digits.
std::string Md5(std::string_view bytes);
std::string Sha256(std::string_view bytes);

std::string ToBase64(std::string_view bytes);
/// Decodes Base64. Returns std::nullopt if `text` isn't valid Base64.
std::optional<std::string> FromBase64(std::string_view text);

}  // namespace outside
