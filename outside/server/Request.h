#pragma once

#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace outside {

/// One request as it arrived. A WebSocket's opening is a request too.
struct Request {
    std::string method;
    /// As sent, with the query.
    std::string target;
    /// The target without its query, percent signs decoded.
    std::string path;
    /// In the order sent, names as sent.
    std::vector<std::pair<std::string, std::string>> headers;
    std::string body;
    /// It came over TLS.
    bool secure = false;

    /// The first header of that name in any case, or the empty text.
    std::string Header(std::string_view name) const;
    /// The first query value of that name, decoded, or the empty text.
    std::string Query(std::string_view name) const;
    /// The cookie of that name, or the empty text.
    std::string Cookie(std::string_view name) const;
};

}  // namespace outside
