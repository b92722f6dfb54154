#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <string_view>

namespace engine {

/// The pieces of an absolute network address such as "https://host:8443/path?query".
struct Url {
    /// `scheme` and `host` are in lower case. An IPv6 address in `host` has no brackets.
    std::string scheme;
    std::string host;
    /// Port in the address. If it names none, the scheme's default port, or 0 if the scheme has no default.
    uint16_t port = 0;
    /// `path` and `query` are still percent-encoded. `path` is at least "/"; `query` has no leading "?".
    std::string path;
    std::string query;

    /// Splits an absolute address into its pieces. Returns `std::nullopt` if `text` isn't one or has no host.
    static std::optional<Url> Parse(std::string_view text);

    /// Returns whether the host is this device itself, so that responses can't come from another device.
    bool IsLoopback() const;
    /// Returns whether responses are safe from tampering: they come over HTTPS, or from this device itself.
    bool IsSecure() const { return scheme == "https" || (scheme == "http" && IsLoopback()); }

    /// Returns the whole address, without the port if that is the scheme's default.
    std::string Text() const;
    /// Returns "host:port" for the Host header, without the port if that is the scheme's default.
    std::string Authority() const;
    /// Returns the path and the query, as an HTTP request line has them.
    std::string Target() const;
};

/// Callback that returns whether a web address may be fetched. It may be called on any thread. An empty
/// callback allows every address.
using AddressCheck = std::function<bool(const std::string& address)>;

/// Returns the address for log lines, without what may hold secrets: user, password, query and fragment.
std::string WithoutSecrets(std::string_view address);

/// Percent-encodes every byte for which `stays` returns false.
std::string PercentEncode(std::string_view text, bool (*stays)(unsigned char c));
/// Decodes percent-encoded bytes. A percent sign without two hexadecimal digits after it stays as it is.
std::string PercentDecode(std::string_view text);
/// Percent-encodes only what an address can't contain: blanks, control characters and non-ASCII bytes. An
/// address that is already encoded stays as it is.
std::string EscapeAddress(std::string_view text);
/// Percent-encodes all but letters, digits and "-._~". Use this for a single value in a path or a query.
std::string EscapeValue(std::string_view text);
/// Percent-encodes like EscapeValue(), but keeps slashes. Use this for a whole path.
std::string EscapePath(std::string_view text);

}  // namespace engine
