#include "engine/media/web/Cookies.h"

#include <curl/curl.h>

#include <algorithm>
#include <ctime>

#include "engine/base/Text.h"
#include "engine/net/Url.h"

namespace engine {

namespace {

/// Splits "name=value". If there is no "=", the value is empty.
std::pair<std::string, std::string> NameAndValue(std::string_view text) {
    const size_t equals = text.find('=');
    if (equals == std::string_view::npos) return {std::string(Trim(text)), ""};
    return {std::string(Trim(text.substr(0, equals))), std::string(Trim(text.substr(equals + 1)))};
}

/// Longest time for which browsers keep a cookie, in seconds.
constexpr int64_t LongestAge = 400 * 24 * 3600;

/// Adds an attribute of a Set-Cookie header, such as "Path=/shop", to the browser's record `cookie`. Ignores
/// unknown attributes.
void ReadAttribute(std::string_view text, JsonData& cookie) {
    const auto [name, value] = NameAndValue(text);
    const std::string attribute = ToLower(name);
    if (attribute == "domain" || attribute == "path") {
        if (!value.empty()) cookie[attribute] = value;
    } else if (attribute == "secure") {
        cookie["secure"] = true;
    } else if (attribute == "httponly") {
        cookie["httpOnly"] = true;
    } else if (attribute == "samesite") {
        // Servers may write the value in any case, but the browser accepts only this spelling.
        for (const char* policy : {"Strict", "Lax", "None"}) {
            if (EqualsIgnoringCase(value, policy)) cookie["sameSite"] = policy;
        }
    } else if (attribute == "max-age") {
        if (const auto seconds = ParseInteger<int64_t>(value)) {
            const auto now = static_cast<int64_t>(std::time(nullptr));
            cookie["expires"] = now + std::clamp<int64_t>(*seconds, 0, LongestAge);
        }
    } else if (attribute == "expires" && !cookie.Has("expires")) {
        // "Max-Age" takes precedence over "Expires", whichever comes first.
        const time_t end = curl_getdate(value.c_str(), nullptr);
        const bool isValid = end >= 0;
        if (isValid) cookie["expires"] = static_cast<int64_t>(end);
    }
}

/// Returns whether a request to `url` would send the cookie. `secureOnly`: whether the cookie is only for
/// https.
bool ShouldSend(const Url& url, const WebCookie& cookie, bool secureOnly) {
    if (secureOnly && !url.IsSecure()) return false;

    // A cookie whose domain begins with a dot is for this domain and all its subdomains.
    const bool isWithinDomain = cookie.domain.starts_with('.') && ("." + url.host).ends_with(cookie.domain);
    if (url.host != cookie.domain && !isWithinDomain) return false;

    // Compare whole names of folders: a cookie for "/shop" is sent to "/shop/cart", but not to "/shopping".
    const std::string folder = cookie.path.ends_with('/') ? cookie.path : cookie.path + "/";
    return (url.path + "/").starts_with(folder);
}

}  // namespace

std::optional<JsonData> ParseCookie(const std::string& address, std::string_view text) {
    // The first part is the cookie itself, all others are its attributes.
    const std::vector<std::string> parts = Split(text, ";");
    const auto [name, value] = NameAndValue(parts.empty() ? "" : parts.front());
    const std::optional<Url> url = Url::Parse(address);
    if (name.empty() || !url) return std::nullopt;

    JsonData cookie = JsonData::Object();
    cookie["name"] = name;
    cookie["value"] = value;
    cookie["url"] = url->scheme + "://" + url->Authority() + "/";
    for (size_t i = 1; i < parts.size(); ++i) ReadAttribute(parts[i], cookie);
    return cookie;
}

bool IsSameCookie(const JsonData& a, const JsonData& b) {
    const auto haveSame = [&](const char* key) { return a.GetValue(key, "") == b.GetValue(key, ""); };
    return haveSame("name") && haveSame("url") && haveSame("domain") && haveSame("path");
}

std::vector<WebCookie> CookiesFor(const std::string& address, const JsonData& records) {
    const std::optional<Url> url = Url::Parse(address);
    std::vector<WebCookie> found;
    for (const JsonData& record : records.Elements()) {
        WebCookie cookie{.name = record.GetValue("name", ""),
                         .value = record.GetValue("value", ""),
                         .domain = record.GetValue("domain", ""),
                         .path = record.GetValue("path", "/")};
        const bool secureOnly = record.GetValue("secure", false);
        if (url && ShouldSend(*url, cookie, secureOnly)) found.push_back(std::move(cookie));
    }
    return found;
}

}  // namespace engine
