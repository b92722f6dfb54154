#pragma once

#include "outside/server/Text.h"

#include <cstdint>
#include <deque>
#include <functional>
#include <optional>
#include <string>

namespace outside {

/// Bytes of known length that are read piece by piece while they are sent.
struct Body {
    uint64_t size = 0;
    /// At most `count` bytes from that place on; fewer mean that the source has failed.
    std::function<std::string(uint64_t from, size_t count)> read;
};

/// What a handler has said so far. Reply writes it and the connection sends it; both on the server's thread.
struct Answer {
    int status = 200;
    Headers headers;

    /// Either one whole body, or pieces until `ended`.
    std::optional<Body> whole;
    /// The name of the file behind it, if any, for the log.
    std::string file;
    std::deque<std::string> pieces;
    bool streamed = false;
    bool ended = false;
    bool aborted = false;

    /// What is in memory of it.
    size_t Size() const {
        size_t size = whole && file.empty() ? whole->size : 0;
        for (const std::string& piece : pieces) size += piece.size();
        return size;
    }

    /// Set by the connection: nobody listens any more.
    bool gone = false;
    /// Tells the connection that something has changed. Empty once it has gone.
    std::function<void()> wake;
};

}  // namespace outside
