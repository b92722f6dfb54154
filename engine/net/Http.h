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

// What a request says and what comes back. HttpRequest sends one from the main thread or waits for it on any
// other, HttpStream reads a long answer piece by piece on a worker thread.

namespace engine {

/// Header names with their values in the order added. Names match in any case.
class HttpHeaders {
public:
    using Entry = std::pair<std::string, std::string>;

    HttpHeaders() = default;
    HttpHeaders(std::initializer_list<Entry> entries);

    /// Replaces a present value in its place. A line break, in either text, or a name that is none throws an
    /// InvalidArgumentError: values come from outside and must not smuggle in headers of their own.
    void Set(std::string_view name, std::string_view value);
    /// Joins to a present value with ",".
    void Add(std::string_view name, std::string_view value);
    void Remove(std::string_view name);

    /// None when the header is absent.
    const std::string* Find(std::string_view name) const;
    /// The empty text when the header is absent.
    std::string operator[](std::string_view name) const;

    bool Empty() const { return m_entries.empty(); }
    std::vector<Entry>::const_iterator begin() const { return m_entries.begin(); }
    std::vector<Entry>::const_iterator end() const { return m_entries.end(); }

private:
    std::string* FindValue(std::string_view name);

    std::vector<Entry> m_entries;
};

/// What to ask for.
///
/// Nothing is added that the caller didn't say: no cookie is ever kept from an earlier answer. When a
/// redirect leads to another host, cookies, authorisation and signatures stay behind.
struct HttpCall {
    std::string method = "GET";
    /// "http", "https" or, to read a file, "file" or a plain absolute path. A file's path is taken as it is:
    /// "%" and
    /// "#" are ordinary characters.
    std::string url;
    HttpHeaders headers;
    /// Sent with any method unless it's empty.
    std::string body;
    /// For everything from the look-up of the host to the last byte. 0 or less: no limit.
    std::chrono::milliseconds timeout{0};
    /// The most bytes of an answer that is kept whole; a longer one fails as not connected. Readers of pieces
    /// get any length, and so does whoever reads a file.
    uint64_t largest = 16 << 20;
    /// For addresses that come from outside: only "https" will do, and plain "http" to this very device; also
    /// after a redirect.
    bool secureOnly = false;

    /// Makes the body a URL-encoded form, with its content type.
    void SetForm(const OrderedMap<std::string, std::string>& fields);
    /// Asks for the bytes from this one to the end.
    void SetRange(uint64_t from);
};

enum class HttpOutcome {
    /// Not over yet.
    None,
    /// No answer, or not the whole of it: also a time-out, an abort and a missing file.
    NoConnection,
    /// The whole answer came, with a status from 400.
    HttpError,
    Success
};

struct HttpAnswer {
    HttpOutcome outcome = HttpOutcome::None;
    /// 0 when no answer came; 200 for a file.
    int64_t status = 0;
    /// Empty after a success. Never holds the address, which may hold a secret.
    std::string error;
    HttpHeaders headers;
    /// Also that of an error page.
    std::string body;

    bool Succeeded() const { return outcome == HttpOutcome::Success; }
};

/// A connection that couldn't be made, broke, or answered with an error status. Its text never holds the
/// address.
class NetworkError : public std::runtime_error {
public:
    explicit NetworkError(const std::string& message, int64_t status = 0)
        : std::runtime_error(message), m_status(status) {}

    /// 0 when no answer came.
    int64_t Status() const { return m_status; }

private:
    int64_t m_status;
};

}  // namespace engine
