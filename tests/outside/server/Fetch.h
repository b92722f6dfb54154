#pragma once

#include <curl/curl.h>

#include <filesystem>
#include <string>
#include <vector>

namespace outside {

/// How a request is made. What isn't set is left to libcurl.
struct Ask {
    std::string range;
    std::vector<std::string> headers;
    std::string method;
    std::string body;
    std::filesystem::path authority;
    /// A busy machine may need long for speech.
    long milliseconds = 20000;
};

struct Got {
    CURLcode outcome;
    long status;
    std::string body;
    /// All header lines as they came, those of redirects included.
    std::string headers;
    double seconds;
    /// Connections that this request had to open.
    long newConnections;
};

/// A client that keeps its connections. Redirects are followed, paths go out as written.
class Client {
public:
    Client() : m_curl(curl_easy_init()) {}
    ~Client() { curl_easy_cleanup(m_curl); }
    Client(const Client&) = delete;

    Got Fetch(const std::string& url, const Ask& ask = {});

private:
    CURL* m_curl;
};

/// One request on a connection of its own.
inline Got Fetch(const std::string& url, const Ask& ask = {}) { return Client().Fetch(url, ask); }

}  // namespace outside
