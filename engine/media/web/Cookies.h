#pragma once

#include <optional>

#include "engine/base/JsonData.h"
#include "engine/media/web/WebPage.h"

namespace engine {

// Converts cookies between the text of a Set-Cookie header and the browser's JSON records.

/// Parses the text of a Set-Cookie header from `address`: "name=value", optionally followed by attributes.
/// Returns `std::nullopt` if the text is no cookie.
std::optional<JsonData> ParseCookie(const std::string& address, std::string_view text);
/// Returns true if one cookie would replace the other: both have the same name, address, domain and path.
bool IsSameCookie(const JsonData& a, const JsonData& b);
/// Returns those cookies from the browser's `records` that a request to `address` would send.
std::vector<WebCookie> CookiesFor(const std::string& address, const JsonData& records);

}  // namespace engine
