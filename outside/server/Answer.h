#pragma once

#include "outside/server/Text.h"

#include <cstdint>
#include <deque>
#include <functional>
#include <optional>
#include <string>

namespace outside {

/// A response body of known length. It is read piece by piece while it is sent.
struct Body {
    uint64_t size = 0;
    /// Returns `count` bytes, beginning at offset `from`. Fewer bytes mean that the source has failed.
    std::function<std::string(uint64_t from, size_t count)> read;
};

/// The response to one request. Reply fills it and Connection sends it, both on the server's thread.
struct Answer {
    int status = 200;
    Headers headers;

    /// The body, if the handler has sent it as a whole; otherwise null. A streamed body is in `pieces`
    /// instead, and complete once `ended` is true.
    std::optional<Body> wholeBody;
    /// Name of the file that the handler has sent, for the log. Empty if it has sent no file.
    std::string fileName;
    std::deque<std::string> pieces;
    /// Whether the handler sends the body in pieces.
    bool streamed = false;
    /// Whether the handler adds nothing more.
    bool ended = false;
    /// Whether the connection has to close without completing the response.
    bool aborted = false;

    /// Returns how many bytes of the body are in memory.
    size_t BytesInMemory() const {
        // A file isn't in memory: it is read piece by piece while it is sent.
        const bool hasTextBody = wholeBody && fileName.empty();
        size_t size = hasTextBody ? wholeBody->size : 0;
        for (const std::string& piece : pieces) size += piece.size();
        return size;
    }

    /// Whether the connection has closed or has sent the whole response. Further pieces are dropped then.
    bool isConnectionDone = false;
    /// Notifies the connection that this answer has changed. Null once `isConnectionDone` is true.
    std::function<void()> onChange;
};

}  // namespace outside
