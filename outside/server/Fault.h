#pragma once

#include <chrono>
#include <cstdint>
#include <optional>
#include <string>

namespace outside {

/// One way in which a path misbehaves. Fields combine where that makes sense: late and then cut.
///
/// Counts of bytes mean the body that is sent, so those of the range where one was asked for. The opening of
/// a WebSocket meets late, silent, status and redirect; what follows is up to its route.
struct Fault {
    /// How many requests it meets before the path is healthy again. 0: all of them.
    int times = 0;

    /// Waits so long before anything else happens.
    std::chrono::milliseconds late{0};
    /// Takes the request and never answers.
    bool silent = false;
    /// Answers with an error page of this status.
    int status = 0;
    /// Answers with status 302 and this location.
    std::string redirect;

    /// Answers a range with status 200 and the whole body.
    bool ignoreRange = false;
    /// Answers a range with one that begins so many bytes later, or earlier if negative, and says so.
    int64_t shiftRange = 0;
    /// Sends a body of the right length in which every byte is wrong.
    bool otherBytes = false;
    /// Is added to the true Content-Length. The connection closes after the body.
    int64_t lengthError = 0;
    /// Sends so many bytes a second. 0: as fast as they go.
    uint64_t speed = 0;
    /// Closes the connection after so many bytes.
    std::optional<uint64_t> cutAfter;
    /// Sends no more after so many bytes and leaves the connection open.
    std::optional<uint64_t> stallAfter;
};

}  // namespace outside
