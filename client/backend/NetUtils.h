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

/// Signs requests with the scheme "qor-auth-v1". The signature covers the method, path, query and host. Its
/// key is derived from the secret key and the time. The server also has the secret key, and checks the
/// signature by computing it again. Thread-safe.
class NetUtils {
public:
    /// Updates ServerClockOffset() from the headers of a response. Signatures are only valid by the servers'
    /// clock, and a device's clock may be hours off, so call this with every response. `sendTime` is what
    /// Now() returned when the request was sent.
    static void UpdateServerClock(const engine::HttpHeaders& headers, std::time_t sendTime);
    static std::time_t Now();
    /// Returns how many seconds the servers' clock is ahead of the device's, according to the latest
    /// response. Returns 0 before the first response, and if the difference is small.
    static std::time_t ServerClockOffset();

    /// Returns the value for the header "X-Qor-Signature", which is valid for 20 minutes. Throws an
    /// InvalidArgumentError if `url` isn't absolute.
    static std::string GetTelvoAuthentication(const std::string& accessKey, const std::string& secretKey,
                                              const std::string& url, const std::string& method);
    /// Returns the text to sign: method, path, query and host on four lines, without a final line break.
    static std::string TelvoAuthenticationCanonicalRequest(const engine::Url& uri, const std::string& method);
    /// Percent-encodes all but letters, digits and "-._~", and keeps slashes unless `encodeSlash` is true.
    static std::string TelvoAuthenticationUriEncode(std::string_view input, bool encodeSlash);
    static std::string TelvoAuthenticationHex(std::string_view bytes);
    /// Returns the decoded parameters of a query. Leaves out those without "=". Names are compared without
    /// regard to case, and keep the spelling of their first occurrence. Several values of one name are joined
    /// with ",". Throws an ArgumentMissingError if `query` is std::nullopt.
    static engine::OrderedMap<std::string, std::string> ParseQueryString(
        std::optional<std::string_view> query);

    /// Returns the signature of any request, valid for `seconds`. `canonicalRequest` describes the request as
    /// TelvoAuthenticationCanonicalRequest() does; `headers` names the headers in it, separated by ";".
    static std::string Sign(const std::string& accessKey, const std::string& secretKey, int seconds,
                            const std::string& canonicalRequest, const std::string& headers = "host");
};

}  // namespace Telvo::Zuzi::QEL::RestApi

namespace Telvo::VR::Internal::Utils {

/// Downloaded modules use NetUtils under this name.
using NetUtils = Zuzi::QEL::RestApi::NetUtils;

}  // namespace Telvo::VR::Internal::Utils
