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

std::string Piece(CURLU* url, CURLUPart part) {
    char* text = nullptr;
    if (curl_url_get(url, part, &text, 0) != CURLUE_OK) return "";
    std::string piece = text;
    curl_free(text);
    return piece;
}

}  // namespace

std::optional<Url> Url::Parse(std::string_view text) {
    // Parse with libcurl, as the transfers do: a check of `host` must see the host that libcurl connects to.
    const std::unique_ptr<CURLU, decltype(&curl_url_cleanup)> parsed(curl_url(), curl_url_cleanup);
    if (text.find('\0') != text.npos) return std::nullopt;
    if (curl_url_set(parsed.get(), CURLUPART_URL, EscapeAddress(text).c_str(), CURLU_NON_SUPPORT_SCHEME)) {
        return std::nullopt;
    }
    Url url{.scheme = ToLower(Piece(parsed.get(), CURLUPART_SCHEME)),
            .host = ToLower(Piece(parsed.get(), CURLUPART_HOST)),
            .path = Piece(parsed.get(), CURLUPART_PATH),
            .query = Piece(parsed.get(), CURLUPART_QUERY)};
    if (url.host.empty()) return std::nullopt;
    if (url.host.starts_with('[')) url.host = url.host.substr(1, url.host.size() - 2);
    url.port = ParseInteger<uint16_t>(Piece(parsed.get(), CURLUPART_PORT)).value_or(DefaultPort(url.scheme));
    if (url.path.empty()) url.path = "/";
    return url;
}

bool Url::IsLoopback() const { return host == "127.0.0.1" || host == "::1" || host == "localhost"; }

std::string Url::Text() const { return scheme + "://" + Authority() + Target(); }

std::string Url::Authority() const {
    const std::string name = host.find(':') == host.npos ? host : "[" + host + "]";
    return port == DefaultPort(scheme) ? name : name + ":" + ToText(port);
}

std::string Url::Target() const { return query.empty() ? path : path + "?" + query; }

std::string WithoutSecrets(std::string_view address) {
    std::string place(address.substr(0, address.find_first_of("?#")));
    const size_t slashes = place.find("//");
    if (slashes == place.npos) return place;
    const size_t host = slashes + 2, at = place.substr(0, place.find('/', host)).rfind('@');
    if (at != place.npos && at >= host) place.erase(host, at + 1 - host);
    return place;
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
    for (size_t i = 0; i < text.size(); ++i) {
        const std::string_view digits = text.substr(i + 1, 2);
        unsigned char byte = 0;
        const bool encoded = text[i] == '%' && digits.size() == 2 &&
                             std::from_chars(digits.begin(), digits.end(), byte, 16).ptr == digits.end();
        decoded += encoded ? static_cast<char>(byte) : text[i];
        if (encoded) i += 2;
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
