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

constexpr int SecondsValid = 1200;

std::atomic<std::time_t> s_ahead{0};

std::string Timestamp() {
    const std::time_t now = NetUtils::Now() + s_ahead;
    std::tm parts{};
    gmtime_r(&now, &parts);
    char text[32];
    return {text, std::strftime(text, sizeof text, "%Y-%m-%dT%H:%M:%SZ", &parts)};
}

/// Decodes a name or a value in a query as the servers do: every "+" becomes a space, even an encoded one.
std::string DecodeQuery(std::string_view text) {
    return engine::ReplaceAll(engine::PercentDecode(text), "+", " ");
}

}  // namespace

std::time_t NetUtils::Now() { return engine::Application::Get().clock.UtcMilliseconds() / 1000; }

std::time_t NetUtils::ServerClockOffset() { return s_ahead; }

void NetUtils::ReadServerTime(const engine::HttpHeaders& answer, std::time_t asked) {
    std::istringstream date(answer["Date"]);
    date.imbue(std::locale::classic());
    std::tm parts{};
    if (!(date >> std::get_time(&parts, "%a, %d %b %Y %H:%M:%S"))) return;
    // Ignore differences between the clocks of up to this many seconds. The server may have written its time
    // at any moment since the request was sent.
    constexpr std::time_t Slack = 60;
    // If the response comes through a cache, "Age" is the number of seconds since the server wrote "Date".
    const std::time_t age = engine::ParseInteger<uint32_t>(answer["Age"]).value_or(0);
    const std::time_t told = timegm(&parts) + age, now = Now();
    s_ahead = told < asked - Slack || told > now + Slack ? told - now : 0;
}

std::string NetUtils::GetTelvoAuthentication(const std::string& ak, const std::string& sk,
                                             const std::string& url, const std::string& Method) {
    const auto uri = engine::Url::Parse(url);
    if (!uri) throw engine::InvalidArgumentError("Only an absolute address can be signed");
    return Sign(ak, sk, SecondsValid, TelvoAuthenticationCanonicalRequest(*uri, Method));
}

std::string NetUtils::Sign(const std::string& ak, const std::string& sk, int seconds,
                           const std::string& canonicalRequest, const std::string& headers) {
    const std::string prefix = "qor-auth-v1/" + ak + "/" + Timestamp() + "/" + engine::ToText(seconds);
    // The key for the second hash is the first hash as hexadecimal text, not as bytes.
    const std::string key = TelvoAuthenticationHex(engine::HmacSha256(sk, prefix));
    return prefix + "/" + headers + "/" + TelvoAuthenticationHex(engine::HmacSha256(key, canonicalRequest));
}

std::string NetUtils::TelvoAuthenticationCanonicalRequest(const engine::Url& uri, const std::string& Method) {
    std::vector<std::string> pairs;
    for (const auto& [name, value] : ParseQueryString(uri.query)) {
        pairs.push_back(TelvoAuthenticationUriEncode(name, false) + "=" +
                        TelvoAuthenticationUriEncode(value, false));
    }
    std::sort(pairs.begin(), pairs.end());

    std::string host = uri.host.find(':') == uri.host.npos ? uri.host : "[" + uri.host + "]";
    const bool usualPort =
        (uri.scheme == "https" && uri.port == 443) || (uri.scheme == "http" && uri.port == 80);
    if (!usualPort) host += ":" + engine::ToText(uri.port);

    return Method + "\n" + TelvoAuthenticationUriEncode(engine::PercentDecode(uri.path), false) + "\n" +
           engine::Join(pairs, "&") + "\nhost:" + TelvoAuthenticationUriEncode(host, false);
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
        if (equals == piece.npos) continue;
        const std::string name = DecodeQuery(piece.substr(0, equals)),
                          value = DecodeQuery(piece.substr(equals + 1));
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
