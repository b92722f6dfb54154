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

/// A "+" is a blank here, also one that was encoded: the servers read queries like this.
std::string DecodeQuery(std::string_view text) {
    return engine::ReplaceAll(engine::PercentDecode(text), "+", " ");
}

}  // namespace

std::time_t NetUtils::Now() { return engine::Application::Get().clock.UtcMilliseconds() / 1000; }

std::time_t NetUtils::Ahead() { return s_ahead; }

void NetUtils::LearnTime(const engine::HttpHeaders& answer, std::time_t asked) {
    std::istringstream date(answer["Date"]);
    date.imbue(std::locale::classic());
    std::tm parts{};
    if (!(date >> std::get_time(&parts, "%a, %d %b %Y %H:%M:%S"))) return;
    // It may have been on its way for long.
    constexpr std::time_t Slack = 60;
    // Caches, also those that pass everything on, add how many seconds ago that was.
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
    // The key is the text of the first code, not its bytes.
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
