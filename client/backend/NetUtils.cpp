#include "client/backend/NetUtils.h"

#include <algorithm>
#include <atomic>
#include <iomanip>
#include <sstream>
#include <vector>

#include "engine/base/Crypto.h"
#include "engine/base/Errors.h"
#include "engine/base/Text.h"
#include "engine/net/Http.h"
#include "engine/net/Url.h"
#include "engine/scene/Application.h"

namespace Telvo::Zuzi::QEL::RestApi {

namespace {

/// How long the signature of a request is valid.
constexpr int SignatureValidSeconds = 1200;

/// See NetUtils::ServerClockOffset().
std::atomic<std::time_t> s_serverClockOffset{0};

/// Returns the current time by the servers' clock, in the form that signatures contain.
std::string ServerTimestamp() {
    const std::time_t now = NetUtils::Now() + s_serverClockOffset;
    std::tm parts{};
    gmtime_r(&now, &parts);
    char text[32];
    const size_t length = std::strftime(text, sizeof text, "%Y-%m-%dT%H:%M:%SZ", &parts);
    return {text, length};
}

/// Decodes a name or a value in a query as the servers do: every "+" becomes a space, even an encoded one.
std::string DecodeQuery(std::string_view text) {
    return engine::ReplaceAll(engine::PercentDecode(text), "+", " ");
}

}  // namespace

std::time_t NetUtils::Now() { return engine::Application::Get().clock.UtcMilliseconds() / 1000; }

std::time_t NetUtils::ServerClockOffset() { return s_serverClockOffset; }

void NetUtils::UpdateServerClock(const engine::HttpHeaders& headers, std::time_t sendTime) {
    std::istringstream date(headers["Date"]);
    date.imbue(std::locale::classic());
    std::tm parts{};
    date >> std::get_time(&parts, "%a, %d %b %Y %H:%M:%S");
    if (!date) return;

    // If the response comes through a cache, "Age" is the number of seconds since the server wrote "Date".
    const std::time_t age = engine::ParseInteger<uint32_t>(headers["Age"]).value_or(0);
    const std::time_t serverTime = timegm(&parts) + age;
    const std::time_t now = Now();

    // The server may have written its time at any moment since the request was sent, so the exact difference
    // can't be known. Ignore differences of up to this many seconds.
    constexpr std::time_t Tolerance = 60;
    const bool isDifferent = serverTime < sendTime - Tolerance || serverTime > now + Tolerance;
    s_serverClockOffset = isDifferent ? serverTime - now : 0;
}

std::string NetUtils::GetTelvoAuthentication(const std::string& accessKey, const std::string& secretKey,
                                             const std::string& url, const std::string& method) {
    const auto uri = engine::Url::Parse(url);
    if (!uri) throw engine::InvalidArgumentError("Only an absolute address can be signed");
    const std::string canonicalRequest = TelvoAuthenticationCanonicalRequest(*uri, method);
    return Sign(accessKey, secretKey, SignatureValidSeconds, canonicalRequest);
}

std::string NetUtils::Sign(const std::string& accessKey, const std::string& secretKey, int seconds,
                           const std::string& canonicalRequest, const std::string& headers) {
    const std::string prefix =
        "qor-auth-v1/" + accessKey + "/" + ServerTimestamp() + "/" + engine::ToText(seconds);
    // The key for the second hash is the first hash as hexadecimal text, not as bytes.
    const std::string key = TelvoAuthenticationHex(engine::HmacSha256(secretKey, prefix));
    return prefix + "/" + headers + "/" + TelvoAuthenticationHex(engine::HmacSha256(key, canonicalRequest));
}

/// The server builds the same text to check the signature, so every character counts.
std::string NetUtils::TelvoAuthenticationCanonicalRequest(const engine::Url& uri, const std::string& method) {
    // The server doesn't encode slashes here, not even in the query.
    constexpr bool EncodeSlash = false;

    std::vector<std::string> pairs;
    for (const auto& [name, value] : ParseQueryString(uri.query)) {
        pairs.push_back(TelvoAuthenticationUriEncode(name, EncodeSlash) + "=" +
                        TelvoAuthenticationUriEncode(value, EncodeSlash));
    }
    std::sort(pairs.begin(), pairs.end());

    const bool isIpv6 = uri.host.find(':') != uri.host.npos;
    std::string host = isIpv6 ? "[" + uri.host + "]" : uri.host;
    const bool isDefaultPort =
        (uri.scheme == "https" && uri.port == 443) || (uri.scheme == "http" && uri.port == 80);
    if (!isDefaultPort) host += ":" + engine::ToText(uri.port);

    // Decode the path first. Otherwise the "%" of characters that are encoded already would be encoded, too.
    const std::string path = TelvoAuthenticationUriEncode(engine::PercentDecode(uri.path), EncodeSlash);
    return method + "\n" + path + "\n" + engine::Join(pairs, "&") +
           "\nhost:" + TelvoAuthenticationUriEncode(host, EncodeSlash);
}

std::string NetUtils::TelvoAuthenticationUriEncode(std::string_view input, bool encodeSlash) {
    return encodeSlash ? engine::EscapeValue(input) : engine::EscapePath(input);
}

std::string NetUtils::TelvoAuthenticationHex(std::string_view bytes) { return engine::ToHex(bytes); }

engine::OrderedMap<std::string, std::string> NetUtils::ParseQueryString(
    std::optional<std::string_view> query) {
    if (!query) throw engine::ArgumentMissingError("query");
    if (query->starts_with('?')) query->remove_prefix(1);

    engine::OrderedMap<std::string, std::string> values;
    for (const std::string& piece : engine::Split(*query, "&")) {
        const size_t equals = piece.find('=');
        const bool hasValue = equals != piece.npos;
        if (!hasValue) continue;
        const std::string name = DecodeQuery(piece.substr(0, equals));
        const std::string value = DecodeQuery(piece.substr(equals + 1));

        const auto known = std::find_if(values.begin(), values.end(), [&](const auto& entry) {
            return engine::EqualsIgnoringCase(entry.first, name);
        });
        if (known == values.end())
            values.Set(name, value);
        else
            known->second += "," + value;
    }
    return values;
}

}  // namespace Telvo::Zuzi::QEL::RestApi
