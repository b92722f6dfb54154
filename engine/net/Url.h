#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <string_view>

namespace engine {

/// The pieces of an absolute network address such as "https://host:8443/path?query".
struct Url {
    /// Scheme and host in lower case, an IPv6 address without its brackets.
    std::string scheme;
    std::string host;
    /// The scheme's own port when the text names none.
    uint16_t port = 0;
    /// Both as written, percent signs included. The path is at least "/", the query comes without its "?".
    std::string path;
    std::string query;

    /// None when the text is no absolute address with a host.
    static std::optional<Url> Parse(std::string_view text);

    /// No other device can answer for it.
    bool IsLoopback() const;
    /// Nobody on the way can change what comes: over TLS, or from this very device.
    bool IsSecure() const { return scheme == "https" || (scheme == "http" && IsLoopback()); }

    /// The whole address; the scheme's own port is left out.
    std::string Text() const;
    /// "host:port" without the scheme's own port, as the Host header has it.
    std::string Authority() const;
    /// What a request line asks for: the path with its query.
    std::string Target() const;
};

/// Says whether a web address may be fetched. Asked on any thread; an empty one allows all.
using AddressCheck = std::function<bool(const std::string& address)>;

/// For log lines: only the place, since queries, fragments and what stands before an "@" may hold keys.
std::string WithoutSecrets(std::string_view address);

/// Writes each byte that doesn't stay as a percent sign and two digits.
std::string PercentEncode(std::string_view text, bool (*stays)(unsigned char c));
/// A percent sign without two digits stays.
std::string PercentDecode(std::string_view text);
/// Percent-encodes only what can't stand in an address (blanks, control characters, all beyond ASCII), so
/// that an address that is encoded already stays as it is.
std::string EscapeAddress(std::string_view text);
/// Percent-encodes all but letters, digits and "-._~": for a value within a path or a query.
std::string EscapeValue(std::string_view text);
/// The same for a path: its slashes stay, too.
std::string EscapePath(std::string_view text);

}  // namespace engine
