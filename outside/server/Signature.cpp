#include "outside/server/Signature.h"

#include "outside/server/Clock.h"
#include "outside/server/Encoding.h"
#include "outside/server/Text.h"

#include <openssl/crypto.h>
#include <openssl/hmac.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <ctime>

namespace outside {

namespace {

/// Seconds by which the clocks of client and server may differ.
constexpr std::time_t kTolerance = 300;

std::string Hmac(const std::string& text, const std::string& key) {
    unsigned char code[EVP_MAX_MD_SIZE];
    unsigned int size = 0;
    HMAC(EVP_sha256(), key.data(), int(key.size()), reinterpret_cast<const unsigned char*>(text.data()),
         text.size(), code, &size);
    return ToHex(code, size);
}

bool IsValidNow(const std::string& start, const std::string& seconds) {
    std::tm parts{};
    const char* end = strptime(start.c_str(), "%Y-%m-%dT%H:%M:%SZ", &parts);
    if (!end || *end) return false;
    std::time_t age = std::time(nullptr) - timegm(&parts);
    return age >= -kTolerance && age <= std::atol(seconds.c_str()) + kTolerance;
}

std::string EncodePercent(const std::string& text) {
    std::string encoded;
    for (unsigned char c : text) {
        char code[4];
        std::snprintf(code, sizeof code, "%%%02X", c);
        bool stays =
            c < 0x80 && (std::isalnum(c) || std::string_view("-._~/").find(char(c)) != std::string::npos);
        encoded += stays ? std::string(1, char(c)) : code;
    }
    return encoded;
}

/// Returns the query as sorted parts "name=value", joined with "&". If a name has several values, they are in
/// one part, separated by commas.
std::string SortedQuery(const std::string& query) {
    Headers values;  // names in a query ignore case here, as in headers
    for (const std::string& part : Split(query, '&')) {
        size_t equals = part.find('=');
        if (equals == std::string::npos) continue;
        std::string pair[] = {DecodePercent(part.substr(0, equals)), DecodePercent(part.substr(equals + 1))};
        // Treat "+" as a space, even if it was sent as "%2B", because clients do the same when they sign.
        for (std::string& text : pair) std::replace(text.begin(), text.end(), '+', ' ');
        auto same = std::find_if(values.begin(), values.end(),
                                 [&](const auto& value) { return EqualsIgnoringCase(value.first, pair[0]); });
        if (same == values.end())
            values.emplace_back(pair[0], pair[1]);
        else
            same->second += "," + pair[1];
    }
    std::vector<std::string> lines;
    for (const auto& [name, value] : values)
        lines.push_back(EncodePercent(name) + "=" + EncodePercent(value));
    std::sort(lines.begin(), lines.end());
    std::string sorted;
    for (const std::string& line : lines) sorted += (sorted.empty() ? "" : "&") + line;
    return sorted;
}

}  // namespace

bool IsValidSignature(const std::string& signature, const std::string& text, const ServerOptions& options) {
    std::vector<std::string> parts = Split(signature, '/');
    if (parts.size() != 6 || parts[0] != "qor-auth-v1" || parts[1] != options.accessKey || parts[4] != "host")
        return false;
    std::string head = parts[0] + "/" + parts[1] + "/" + parts[2] + "/" + parts[3];
    std::string code = Hmac(text, Hmac(head, options.secretKey));
    return code.size() == parts[5].size() && CRYPTO_memcmp(code.data(), parts[5].data(), code.size()) == 0 &&
           IsValidNow(parts[2], parts[3]);
}

std::string TextToSign(const Request& request) {
    size_t mark = request.target.find('?');
    std::string query = mark == std::string::npos ? "" : request.target.substr(mark + 1);
    std::string host = request.Header("Host");
    std::transform(host.begin(), host.end(), host.begin(), [](unsigned char c) { return std::tolower(c); });
    return request.method + "\n" + EncodePercent(request.path) + "\n" + SortedQuery(query) +
           "\nhost:" + EncodePercent(host);
}

std::string Sign(const std::string& text, const ServerOptions& options) {
    const std::string head =
        "qor-auth-v1/" + options.accessKey + "/" + UtcText("%Y-%m-%dT%H:%M:%SZ") + "/300";
    return head + "/host/" + Hmac(text, Hmac(head, options.secretKey));
}

LocalServer::Handler OnlySigned(const LocalServer& server, LocalServer::Handler handler) {
    return [&server, handler](const Request& request, Reply reply) {
        if (IsValidSignature(request.Header("X-Qor-Signature"), TextToSign(request), server.Options()))
            return handler(request, reply);
        reply.Status(403).Send("the signature is missing or wrong\n");
    };
}

}  // namespace outside
