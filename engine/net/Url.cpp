#include "engine/net/Url.h"

#include <curl/curl.h>

#include <cctype>
#include <charconv>
#include <memory>

#include "engine/base/Text.h"

namespace engine {

namespace {

uint16_t DefaultPort(std::string_view scheme) {
    if (scheme == "http" || scheme == "ws") return 80;
    if (scheme == "https" || scheme == "wss") return 443;
    return 0;
}

/// Returns one part of an address, or an empty string if the address doesn't have it.
std::string GetPart(CURLU* url, CURLUPart part) {
    char* text = nullptr;
    if (curl_url_get(url, part, &text, 0) != CURLUE_OK) return "";
    std::string piece = text;
    curl_free(text);
    return piece;
}

/// Length of a percent-encoded byte such as "%2F".
constexpr size_t EncodedByteSize = 3;

/// If `text` begins with a percent-encoded byte, returns that byte.
std::optional<char> LeadingEncodedByte(std::string_view text) {
    if (text.size() < EncodedByteSize || text.front() != '%') return std::nullopt;

    const std::string_view digits = text.substr(1, 2);
    unsigned char byte = 0;
    const auto parsed = std::from_chars(digits.begin(), digits.end(), byte, /*base=*/16);
    if (parsed.ptr != digits.end()) return std::nullopt;
    return static_cast<char>(byte);
}

}  // namespace

std::optional<Url> Url::Parse(std::string_view text) {
    // Parse with libcurl, as the transfers do: a check of `host` must see the host that libcurl connects to.
    const std::unique_ptr<CURLU, decltype(&curl_url_cleanup)> parsed(curl_url(), curl_url_cleanup);
    if (text.find('\0') != text.npos) return std::nullopt;
    // Accept schemes that libcurl itself may not support, such as "wss".
    constexpr unsigned AllowAnyScheme = CURLU_NON_SUPPORT_SCHEME;
    const CURLUcode error =
        curl_url_set(parsed.get(), CURLUPART_URL, EscapeAddress(text).c_str(), AllowAnyScheme);
    if (error != CURLUE_OK) return std::nullopt;

    Url url{.scheme = ToLower(GetPart(parsed.get(), CURLUPART_SCHEME)),
            .host = ToLower(GetPart(parsed.get(), CURLUPART_HOST)),
            .path = GetPart(parsed.get(), CURLUPART_PATH),
            .query = GetPart(parsed.get(), CURLUPART_QUERY)};
    if (url.host.empty()) return std::nullopt;

    // Remove the brackets around an IPv6 address.
    if (url.host.starts_with('[')) url.host = url.host.substr(1, url.host.size() - 2);
    url.port =
        ParseInteger<uint16_t>(GetPart(parsed.get(), CURLUPART_PORT)).value_or(DefaultPort(url.scheme));
    if (url.path.empty()) url.path = "/";
    return url;
}

bool Url::IsLoopback() const { return host == "127.0.0.1" || host == "::1" || host == "localhost"; }

std::string Url::Text() const { return scheme + "://" + Authority() + Target(); }

std::string Url::Authority() const {
    const bool isIpv6Address = host.find(':') != host.npos;
    const std::string name = isIpv6Address ? "[" + host + "]" : host;
    return port == DefaultPort(scheme) ? name : name + ":" + ToText(port);
}

std::string Url::Target() const { return query.empty() ? path : path + "?" + query; }

std::string WithoutSecrets(std::string_view address) {
    std::string shown(address.substr(0, address.find_first_of("?#")));

    // Remove "user:password@", which may stand between "//" and the host.
    const size_t slashes = shown.find("//");
    if (slashes == shown.npos) return shown;
    const size_t userStart = slashes + 2;
    const size_t pathStart = shown.find('/', userStart);
    const size_t at = shown.substr(0, pathStart).rfind('@');
    const bool hasUser = at != shown.npos && at >= userStart;
    if (hasUser) shown.erase(userStart, at + 1 - userStart);
    return shown;
}

std::string PercentEncode(std::string_view text, bool (*stays)(unsigned char c)) {
    static constexpr char digits[] = "0123456789ABCDEF";
    std::string encoded;
    for (const unsigned char c : text) {
        if (stays(c))
            encoded += static_cast<char>(c);
        else
            encoded.append({'%', digits[c >> 4], digits[c & 15]});
    }
    return encoded;
}

std::string PercentDecode(std::string_view text) {
    std::string decoded;
    while (!text.empty()) {
        const std::optional<char> byte = LeadingEncodedByte(text);
        decoded += byte.value_or(text.front());
        text.remove_prefix(byte ? EncodedByteSize : 1);
    }
    return decoded;
}

std::string EscapeAddress(std::string_view text) {
    return PercentEncode(text, [](unsigned char c) { return c > 0x20 && c < 0x7F; });
}

std::string EscapeValue(std::string_view text) {
    return PercentEncode(text, [](unsigned char c) {
        return (c < 0x7F && std::isalnum(c)) || c == '-' || c == '.' || c == '_' || c == '~';
    });
}

std::string EscapePath(std::string_view text) { return ReplaceAll(EscapeValue(text), "%2F", "/"); }

}  // namespace engine
