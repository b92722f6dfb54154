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

/// An answer that a worker thread reads piece by piece, for files that are larger than memory should hold.
///
///     HttpStream stream(std::chrono::seconds(5));
///     HttpCall call{.url = url};
///     call.SetRange(file.Size());
///     stream.Open(std::move(call));
///     if (stream.Offset() == 0) file.Truncate();          // this server knows no ranges
///     char piece[4096];
///     while (const size_t count = stream.Read(piece, sizeof piece)) file.Append(piece, count);
///
/// Every failure is a NetworkError: no connection, a status from 400, silence for longer than the patience,
/// an abort, and a connection that ended before its time. So a Read() that answers 0 has seen the whole body.
class HttpStream {
public:
    /// How long to wait for the answer, and then for each piece of it. The check is asked for the address and
    /// for each that a redirect leads to.
    explicit HttpStream(std::chrono::milliseconds patience, AddressCheck check = {});
    ~HttpStream();

    /// Blocks until status and headers are there. Once for each stream.
    void Open(HttpCall call);
    /// Blocks until there is at least one byte. 0: the body has ended.
    size_t Read(char* buffer, size_t size);
    /// From any thread and at any time: the blocked call and all later ones fail.
    void Abort();

    // All of these once it's open.

    int64_t Status() const { return m_status; }
    const HttpHeaders& Headers() const { return m_headers; }
    /// How many bytes the body has; for a HEAD, would have. None when the server doesn't say.
    std::optional<uint64_t> Length() const;
    /// Where in the file the body begins: 0 unless the server honoured a range.
    uint64_t Offset() const { return m_offset; }

private:
    /// Waits no longer than the patience, and throws when it was in vain.
    template <typename Condition>
    void AwaitNews(std::unique_lock<std::mutex>& lock, Condition condition);

    const std::chrono::milliseconds m_patience;
    const std::shared_ptr<Transfer> m_transfer;
    int64_t m_status = 0;
    HttpHeaders m_headers;
    uint64_t m_offset = 0;
    /// Bytes taken from the transfer, and how many of them were read.
    std::string m_piece;
    size_t m_read = 0;
};

}  // namespace engine
