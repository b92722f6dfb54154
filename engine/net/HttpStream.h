#pragma once

#include <chrono>
#include <cstddef>
#include <memory>
#include <mutex>
#include <optional>
#include <string>

#include "engine/net/Http.h"
#include "engine/net/Url.h"

namespace engine {

class Transfer;

/// An HTTP response that a worker thread reads piece by piece, for files that are too large to keep in
/// memory.
///
///     HttpStream stream(std::chrono::seconds(5));
///     HttpCall call{.url = url};
///     call.SetRange(file.Size());
///     stream.Open(std::move(call));
///     if (stream.Offset() == 0) file.Truncate();          // the server has ignored the range
///     char piece[4096];
///     while (const size_t count = stream.Read(piece, sizeof piece)) file.Append(piece, count);
///
/// Every failure throws a NetworkError: no connection, a status of 400 or higher, a timeout, an abort, and a
/// connection that ends too early. So when Read() returns 0, the whole body has been read.
class HttpStream {
public:
    /// Sets the timeout for the response headers, and for each piece of the body after them. `check` is
    /// called for the address and for every redirect target.
    explicit HttpStream(std::chrono::milliseconds timeout, AddressCheck check = {});
    ~HttpStream();

    /// Sends the request and blocks until the status and headers have arrived. Call this only once.
    void Open(HttpCall call);
    /// Blocks until at least one byte has arrived. Returns the number of bytes read, or 0 at the body's end.
    size_t Read(char* buffer, size_t size);
    /// Makes Open() and Read() fail instead of waiting, including a call that is blocked right now. Can be
    /// called from any thread at any time.
    void Abort();

    // Call the functions below only after Open() has returned.

    int64_t Status() const { return m_status; }
    const HttpHeaders& Headers() const { return m_headers; }
    /// Returns the length of the body in bytes; for a HEAD request, the length that the body would have.
    /// Returns `std::nullopt` if the server doesn't say.
    std::optional<uint64_t> Length() const;
    /// Returns the position in the file at which the body begins. It's 0 if no range was requested, or if the
    /// server has ignored the range.
    uint64_t Offset() const { return m_offset; }

private:
    template <typename Condition>
    void WaitOrThrow(std::unique_lock<std::mutex>& lock, Condition condition);

    const std::chrono::milliseconds m_timeout;
    const std::shared_ptr<Transfer> m_transfer;
    int64_t m_status = 0;
    HttpHeaders m_headers;
    uint64_t m_offset = 0;
    /// `m_piece`: bytes taken from the transfer. `m_pieceOffset`: position of the first one that Read()
    /// hasn't returned yet.
    std::string m_piece;
    size_t m_pieceOffset = 0;
};

}  // namespace engine
