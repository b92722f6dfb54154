#pragma once

#include <optional>

#include "engine/base/JsonData.h"
#include "engine/media/web/WebPage.h"

namespace engine {

// Cookies between the text of a Set-Cookie header and the browser's records.

/// "name=value", with attributes behind if need be, as if `address` had sent it. None for text that is no
/// cookie.
std::optional<JsonData> ParseCookie(const std::string& address, std::string_view text);
/// The later one takes the other's place.
bool IsSameCookie(const JsonData& a, const JsonData& b);
/// Those of the browser's records that a request to the address would carry.
std::vector<WebCookie> CookiesFor(const std::string& address, const JsonData& records);

}  // namespace engine
