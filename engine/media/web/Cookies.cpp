#include "engine/media/web/Cookies.h"

#include <curl/curl.h>

#include <algorithm>
#include <ctime>

#include "engine/base/Text.h"
#include "engine/net/Url.h"

namespace engine {

namespace {

std::pair<std::string, std::string> NameAndValue(std::string_view text) {
    const size_t sign = std::min(text.find('='), text.size());
    return {std::string(Trim(text.substr(0, sign))),
            std::string(sign < text.size() ? Trim(text.substr(sign + 1)) : "")};
}

/// Longest time for which browsers keep a cookie, in seconds.
constexpr int64_t LongestAge = 400 * 24 * 3600;

void ReadAttribute(std::string_view text, JsonData& cookie) {
    const auto [name, value] = NameAndValue(text);
    const std::string known = ToLower(name);
    if (known == "domain" || known == "path") {
        if (!value.empty()) cookie[known] = value;
    } else if (known == "secure") {
        cookie["secure"] = true;
    } else if (known == "httponly") {
        cookie["httpOnly"] = true;
    } else if (known == "samesite") {
        for (const char* way : {"Strict", "Lax", "None"}) {
            if (EqualsIgnoringCase(value, way)) cookie["sameSite"] = way;
        }
    } else if (known == "max-age") {
        if (const auto seconds = ParseInteger<int64_t>(value))
            cookie["expires"] =
                static_cast<int64_t>(std::time(nullptr)) + std::clamp<int64_t>(*seconds, 0, LongestAge);
    } else if (known == "expires" && !cookie.Has("expires")) {
        if (const time_t end = curl_getdate(value.c_str(), nullptr); end >= 0)
            cookie["expires"] = static_cast<int64_t>(end);
    }
}

bool ShouldSend(const Url& url, const WebCookie& cookie, bool secure) {
    if (secure && !url.IsSecure()) return false;
    const bool below = cookie.domain.starts_with('.') && ("." + url.host).ends_with(cookie.domain);
    if (url.host != cookie.domain && !below) return false;
    const std::string path = cookie.path.ends_with('/') ? cookie.path : cookie.path + "/";
    return (url.path + "/").starts_with(path);
}

}  // namespace

std::optional<JsonData> ParseCookie(const std::string& address, std::string_view text) {
    const std::vector<std::string> pieces = Split(text, ";");
    const auto [name, value] = NameAndValue(pieces.empty() ? "" : pieces.front());
    const std::optional<Url> url = Url::Parse(address);
    if (name.empty() || !url) return std::nullopt;
    JsonData cookie = JsonData::Object();
    cookie["name"] = name;
    cookie["value"] = value;
    cookie["url"] = url->scheme + "://" + url->Authority() + "/";
    for (size_t i = 1; i < pieces.size(); ++i) ReadAttribute(pieces[i], cookie);
    return cookie;
}

bool IsSameCookie(const JsonData& a, const JsonData& b) {
    const auto same = [&](const char* key) { return a.GetValue(key, "") == b.GetValue(key, ""); };
    return same("name") && same("url") && same("domain") && same("path");
}

std::vector<WebCookie> CookiesFor(const std::string& address, const JsonData& records) {
    const std::optional<Url> url = Url::Parse(address);
    std::vector<WebCookie> found;
    for (const JsonData& record : records.Elements()) {
        WebCookie cookie{record.GetValue("name", ""), record.GetValue("value", ""),
                         record.GetValue("domain", ""), record.GetValue("path", "/")};
        if (url && ShouldSend(*url, cookie, record.GetValue("secure", false)))
            found.push_back(std::move(cookie));
    }
    return found;
}

}  // namespace engine
