#pragma once

#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace outside {

/// One HTTP request as it arrived. This can also be the opening request of a WebSocket.
struct Request {
    std::string method;
    /// Path and query, as sent.
    std::string target;
    /// Path without the query, with percent escapes decoded.
    std::string path;
    /// Headers in the order and spelling in which they were sent.
    std::vector<std::pair<std::string, std::string>> headers;
    std::string body;
    /// Whether the request came over TLS.
    bool secure = false;

    /// Returns the value of the first header with this name, ignoring case, or an empty string.
    std::string Header(std::string_view name) const;
    /// Returns the first value of the query parameter with this name, decoded, or an empty string.
    std::string Query(std::string_view name) const;
    /// Returns the value of the cookie with this name, or an empty string.
    std::string Cookie(std::string_view name) const;
};

}  // namespace outside
