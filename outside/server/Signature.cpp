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
constexpr std::time_t kClockTolerance = 300;

/// Returns the HMAC-SHA-256 of `text` as hexadecimal digits.
std::string Hmac(const std::string& text, const std::string& key) {
    unsigned char code[EVP_MAX_MD_SIZE];
    unsigned int size = 0;
    HMAC(EVP_sha256(), key.data(), int(key.size()), reinterpret_cast<const unsigned char*>(text.data()),
         text.size(), code, &size);
    return ToHex(code, size);
}

/// Returns the last part of a signature of `text`. `head`: the first four parts. The code depends on them,
/// too, so that nobody can extend the time for which a signature is valid.
std::string SignatureCode(const std::string& head, const std::string& text, const std::string& secretKey) {
    return Hmac(text, Hmac(head, secretKey));
}

/// Returns whether a signature that is valid from `start` on, for this many seconds, is valid now. `start` is
/// like "2030-12-31T23:59:59Z".
bool IsValidNow(const std::string& start, const std::string& seconds) {
    std::tm parts{};
    const char* end = strptime(start.c_str(), "%Y-%m-%dT%H:%M:%SZ", &parts);
    const bool isTime = end && *end == '\0';
    if (!isTime) return false;

    const std::time_t age = std::time(nullptr) - timegm(&parts);
    return age >= -kClockTolerance && age <= std::atol(seconds.c_str()) + kClockTolerance;
}

/// Does the reverse of DecodePercent(). Slashes stay, because clients don't encode them when they sign.
std::string EncodePercent(const std::string& text) {
    std::string encoded;
    for (unsigned char c : text) {
        const bool staysAsItIs =
            c < 0x80 && (std::isalnum(c) || std::string_view("-._~/").find(char(c)) != std::string::npos);
        if (staysAsItIs) {
            encoded += char(c);
        } else {
            char code[4];
            std::snprintf(code, sizeof code, "%%%02X", c);
            encoded += code;
        }
    }
    return encoded;
}

/// Decodes a name or value of a query. Treats "+" as a space, even if it was sent as "%2B", because clients
/// do the same when they sign.
std::string DecodeForSigning(const std::string& text) {
    std::string decoded = DecodePercent(text);
    std::replace(decoded.begin(), decoded.end(), '+', ' ');
    return decoded;
}

/// Returns the names and values of a query by the rules of the signature: the case of names doesn't matter,
/// and several values of one name are joined with commas.
Headers CollectParameters(const std::string& query) {
    Headers parameters;
    for (const std::string& part : Split(query, '&')) {
        const size_t equals = part.find('=');
        if (equals == std::string::npos) continue;

        const std::string name = DecodeForSigning(part.substr(0, equals));
        const std::string value = DecodeForSigning(part.substr(equals + 1));
        const auto hasSameName = [&](const auto& other) { return EqualsIgnoringCase(other.first, name); };
        const auto earlier = std::find_if(parameters.begin(), parameters.end(), hasSameName);
        if (earlier == parameters.end())
            parameters.emplace_back(name, value);
        else
            earlier->second += "," + value;
    }
    return parameters;
}

/// Returns the query as sorted parts "name=value", joined with "&". If a name has several values, they are in
/// one part, separated by commas.
std::string SortedQuery(const std::string& query) {
    std::vector<std::string> parts;
    for (const auto& [name, value] : CollectParameters(query))
        parts.push_back(EncodePercent(name) + "=" + EncodePercent(value));
    std::sort(parts.begin(), parts.end());

    std::string sorted;
    for (const std::string& part : parts) {
        if (!sorted.empty()) sorted += "&";
        sorted += part;
    }
    return sorted;
}

}  // namespace

bool IsValidSignature(const std::string& signature, const std::string& text, const ServerOptions& options) {
    // The parts of "qor-auth-v1/KEY/TIME/SECONDS/host/CODE".
    const std::vector<std::string> parts = Split(signature, '/');
    if (parts.size() != 6) return false;
    const std::string &version = parts[0], &key = parts[1], &time = parts[2], &seconds = parts[3];
    const std::string &signedHeader = parts[4], &code = parts[5];

    const bool isForThisServer =
        version == "qor-auth-v1" && key == options.accessKey && signedHeader == "host";
    if (!isForThisServer) return false;

    const std::string head = version + "/" + key + "/" + time + "/" + seconds;
    const std::string expectedCode = SignatureCode(head, text, options.secretKey);
    // CRYPTO_memcmp() takes equally long for all wrong codes, so nobody can guess the code by measuring time.
    const bool isCodeRight = expectedCode.size() == code.size() &&
                             CRYPTO_memcmp(expectedCode.data(), code.data(), code.size()) == 0;
    return isCodeRight && IsValidNow(time, seconds);
}

std::string TextToSign(const Request& request) {
    const size_t questionMark = request.target.find('?');
    const bool hasQuery = questionMark != std::string::npos;
    const std::string query = hasQuery ? request.target.substr(questionMark + 1) : "";

    std::string host = request.Header("Host");
    std::transform(host.begin(), host.end(), host.begin(), [](unsigned char c) { return std::tolower(c); });

    return request.method + "\n" + EncodePercent(request.path) + "\n" + SortedQuery(query) +
           "\nhost:" + EncodePercent(host);
}

std::string Sign(const std::string& text, const ServerOptions& options) {
    const std::string secondsValid = "300";
    const std::string head =
        "qor-auth-v1/" + options.accessKey + "/" + UtcText("%Y-%m-%dT%H:%M:%SZ") + "/" + secondsValid;
    return head + "/host/" + SignatureCode(head, text, options.secretKey);
}

LocalServer::Handler RequireSignature(const LocalServer& server, LocalServer::Handler handler) {
    return [&server, handler](const Request& request, Reply reply) {
        const std::string signature = request.Header("X-Qor-Signature");
        if (IsValidSignature(signature, TextToSign(request), server.Options())) {
            handler(request, reply);
        } else {
            reply.Status(403).Send("the signature is missing or wrong\n");
        }
    };
}

}  // namespace outside
