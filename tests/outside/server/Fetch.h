#pragma once

#include <curl/curl.h>

#include <filesystem>
#include <string>
#include <vector>

namespace outside {

/// Options of a request. libcurl's defaults apply to all that isn't set.
struct FetchOptions {
    std::string range;
    std::vector<std::string> headers;
    std::string method;
    std::string body;
    std::filesystem::path authority;
    /// Timeout of the request. On a busy machine, requests for speech may take this long.
    long milliseconds = 20000;
};

struct Response {
    CURLcode outcome;
    long status;
    std::string body;
    /// All header lines that have arrived, including those of redirects.
    std::string headers;
    double seconds;
    /// Number of connections that this request had to open.
    long newConnections;
};

/// An HTTP client that reuses its connections. Follows redirects, and sends paths exactly as they're given.
class Client {
public:
    Client() : m_curl(curl_easy_init()) {}
    ~Client() { curl_easy_cleanup(m_curl); }
    Client(const Client&) = delete;

    Response Fetch(const std::string& url, const FetchOptions& options = {});

private:
    CURL* m_curl;
};

/// Sends a request on a new connection.
inline Response Fetch(const std::string& url, const FetchOptions& options = {}) {
    return Client().Fetch(url, options);
}

}  // namespace outside
