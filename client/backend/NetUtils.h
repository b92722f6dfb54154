#pragma once

#include <ctime>
#include <optional>
#include <string>
#include <string_view>

#include "engine/base/OrderedMap.h"

namespace engine {
class HttpHeaders;
struct Url;
}  // namespace engine

namespace Telvo::Zuzi::QEL::RestApi {

/// Signs requests in the scheme "qor-auth-v1": a key derived from the secret and the time signs method, path,
/// query and host, and the server, which knows the secret, does the same. From any thread.
class NetUtils {
public:
    /// Signatures count by the servers' clock, and a device's own may be hours off. So whatever they answer
    /// tells the time here, with the second in which they were asked.
    static void LearnTime(const engine::HttpHeaders& answer, std::time_t asked);
    static std::time_t Now();
    /// How many seconds the servers' clock is ahead of the device's, as far as they have told.
    static std::time_t Ahead();

    /// The value for the header "X-Qor-Signature", good for 20 minutes. Throws an InvalidArgumentError for an
    /// url that isn't absolute.
    static std::string GetTelvoAuthentication(const std::string& ak, const std::string& sk,
                                              const std::string& url, const std::string& Method);
    /// What is signed: four lines, the last one without an end.
    static std::string TelvoAuthenticationCanonicalRequest(const engine::Url& uri, const std::string& Method);
    /// Percent-encodes all but letters, digits and "-._~".
    static std::string TelvoAuthenticationUriEncode(std::string_view input, bool encodeSlash);
    static std::string TelvoAuthenticationHex(std::string_view bytes);
    /// Names match in any case and keep that of their first appearance; values of one name are joined with
    /// ",". Throws an ArgumentMissingError for no query.
    static engine::OrderedMap<std::string, std::string> ParseQueryString(
        std::optional<std::string_view> query);

    /// The signature's text for any request that is described in this form, with the names of the headers
    /// that are part of it.
    static std::string Sign(const std::string& ak, const std::string& sk, int seconds,
                            const std::string& canonicalRequest, const std::string& headers = "host");
};

}  // namespace Telvo::Zuzi::QEL::RestApi

namespace Telvo::VR::Internal::Utils {

/// The same for session modules.
using NetUtils = Zuzi::QEL::RestApi::NetUtils;

}  // namespace Telvo::VR::Internal::Utils
