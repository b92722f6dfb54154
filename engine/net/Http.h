#pragma once

#include <chrono>
#include <cstdint>
#include <initializer_list>
#include <stdexcept>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "engine/base/OrderedMap.h"

// HTTP requests and responses as plain data. To send a request, use HttpRequest: tasks can await it, and any
// thread can wait for it. If the response is too long for memory, use HttpStream on a worker thread, and read
// it in pieces.

namespace engine {

/// HTTP headers in the order in which they were added. Names are case-insensitive.
class HttpHeaders {
public:
    using Entry = std::pair<std::string, std::string>;

    HttpHeaders() = default;
    HttpHeaders(std::initializer_list<Entry> entries);

    /// Adds the header, or replaces its value in place if it's already present. Throws an
    /// InvalidArgumentError if `name` isn't a valid header name or `value` contains a line break: values come
    /// from outside, and must not inject other headers.
    void Set(std::string_view name, std::string_view value);
    /// Adds the header, or appends `value` to its present value, separated by ",". Throws like Set().
    void Add(std::string_view name, std::string_view value);
    void Remove(std::string_view name);

    /// Returns the header's value, or null if the header is absent.
    const std::string* Find(std::string_view name) const;
    /// Returns the header's value, or an empty string if the header is absent.
    std::string operator[](std::string_view name) const;

    bool Empty() const { return m_entries.empty(); }
    std::vector<Entry>::const_iterator begin() const { return m_entries.begin(); }
    std::vector<Entry>::const_iterator end() const { return m_entries.end(); }

private:
    std::string* FindValue(std::string_view name);

    std::vector<Entry> m_entries;
};

/// An HTTP request to send.
///
/// The request has only the headers that are set here, plus basic ones such as Host. No cookies are kept from
/// earlier responses. When a redirect leads to another server, headers with cookies, authorisation, tokens or
/// signatures aren't sent there.
struct HttpCall {
    std::string method = "GET";
    /// An "http" or "https" address, or a file to read: a "file" address or a plain absolute path. In a
    /// file's path, "%" and "#" are ordinary characters.
    std::string url;
    HttpHeaders headers;
    /// Request body. Every method except HEAD can have one.
    std::string body;
    /// Timeout for the whole request, from resolving the host name to the last byte of the response. 0 or
    /// less means no timeout.
    std::chrono::milliseconds timeout{0};
    /// Maximum size of the response body in bytes; a longer response fails with HttpOutcome::NoConnection.
    /// There's no limit for files, nor for callers that read the body in pieces.
    uint64_t maxBytes = 16 << 20;
    /// If true, the request fails unless the address is an "https" address, or an "http" address of this
    /// device itself. The same applies to redirects. Set this for addresses that come from outside the
    /// client.
    bool secureOnly = false;

    /// Sets the body to a URL-encoded form with these fields, and sets the Content-Type header.
    void SetForm(const OrderedMap<std::string, std::string>& fields);
    /// Requests only the bytes from position `from` to the end.
    void SetRange(uint64_t from);
};

enum class HttpOutcome {
    /// The request is still running.
    None,
    /// No response, or only a part of it. This includes timeouts, aborts, and local files that don't exist.
    NoConnection,
    /// A complete response with status 400 or higher, such as 404.
    HttpError,
    Success
};

struct HttpAnswer {
    HttpOutcome outcome = HttpOutcome::None;
    /// HTTP status. 0 if no response came, 200 for a file.
    int64_t status = 0;
    /// Why the request failed; empty after a success. Never contains the address, which may hold a secret.
    std::string error;
    HttpHeaders headers;
    /// Response body. For HttpOutcome::HttpError, the body of the error page.
    std::string body;

    bool Succeeded() const { return outcome == HttpOutcome::Success; }
};

/// Thrown when a connection can't be established, breaks, or returns an error status. The message never
/// contains the address.
class NetworkError : public std::runtime_error {
public:
    explicit NetworkError(const std::string& message, int64_t status = 0)
        : std::runtime_error(message), m_status(status) {}

    /// Returns the HTTP status, or 0 if no response came.
    int64_t Status() const { return m_status; }

private:
    int64_t m_status;
};

}  // namespace engine
