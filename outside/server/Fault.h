#pragma once

#include <chrono>
#include <cstdint>
#include <optional>
#include <string>

namespace outside {

/// An error that the server simulates on a path. Fields can be combined: with `late` and `cutAfter`, the
/// response comes late and then breaks off.
///
/// Byte counts are for the body as it is sent. If the client has asked for a range, that is only the range.
/// For WebSockets, only `late`, `silent`, `status` and `redirect` have an effect, and only on the opening
/// request.
struct Fault {
    /// Number of requests that meet this fault before the path works again. 0: all requests.
    int times = 0;

    /// Delay before the server does anything else with the request.
    std::chrono::milliseconds late{0};
    /// Reads the request but never responds.
    bool silent = false;
    /// Responds with an error page that has this HTTP status. 0: no error page.
    int status = 0;
    /// Responds with status 302 and this location. Empty: no redirect.
    std::string redirect;

    /// Responds to range requests with status 200 and the whole body.
    bool ignoreRange = false;
    /// Moves the start of a requested range by this many bytes, backwards if negative. The Content-Range
    /// header names the moved range.
    int64_t shiftRange = 0;
    /// Sends a body of the right length in which every byte is wrong.
    bool otherBytes = false;
    /// Number that is added to the true Content-Length. The connection closes after the body.
    int64_t lengthError = 0;
    /// Speed at which the body is sent, in bytes per second. 0: no limit.
    uint64_t speed = 0;
    /// Closes the connection after this many bytes.
    std::optional<uint64_t> cutAfter;
    /// Stops sending after this many bytes, but leaves the connection open.
    std::optional<uint64_t> stallAfter;
};

}  // namespace outside
