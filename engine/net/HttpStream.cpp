#include "engine/net/HttpStream.h"

#include <algorithm>

#include "engine/base/Text.h"
#include "engine/net/Transfer.h"

namespace engine {

namespace {

/// Number of unread bytes at which the download pauses. Enough to keep a fast connection busy between reads.
constexpr size_t MaxUnreadBody = 256 * 1024;

/// Returns the position at which the range in a Content-Range header begins: 100 for "bytes 100-199/200".
std::optional<uint64_t> RangeStart(std::string_view contentRange) {
    constexpr std::string_view unit = "bytes ";
    if (!EqualsIgnoringCase(contentRange.substr(0, unit.size()), unit)) return std::nullopt;
    return ParseInteger<uint64_t>(Split(contentRange.substr(unit.size()), "-").front());
}

}  // namespace

HttpStream::HttpStream(std::chrono::milliseconds timeout, AddressCheck check)
    : m_timeout(timeout), m_transfer(std::make_shared<Transfer>(MaxUnreadBody, std::move(check))) {}

HttpStream::~HttpStream() { Abort(); }

void HttpStream::Abort() { m_transfer->Abort(); }

void HttpStream::Open(HttpCall call) {
    // Ask for an uncompressed body, so that lengths and ranges count the bytes of the file itself.
    call.headers.Set("Accept-Encoding", "identity");
    Transfer::Start(m_transfer, std::move(call));

    {
        std::unique_lock lock(m_transfer->mutex);
        WaitOrThrow(lock, [this] { return m_transfer->answered || m_transfer->ended; });
        if (!m_transfer->answered) throw NetworkError(m_transfer->answer.error);
        m_status = m_transfer->answer.status;
        m_headers = m_transfer->answer.headers;
    }
    if (m_status >= 400) throw NetworkError("The server answered with status " + ToText(m_status), m_status);

    // With any other status, the body is the whole file, and the offset stays 0.
    constexpr int64_t PartialContent = 206;
    if (m_status != PartialContent) return;

    const auto start = RangeStart(m_headers["Content-Range"]);
    if (!start) throw NetworkError("The server sent a range without saying where it begins", m_status);
    m_offset = *start;
}

size_t HttpStream::Read(char* buffer, size_t size) {
    const bool needsNextPiece = m_pieceOffset == m_piece.size();
    if (needsNextPiece) {
        std::unique_lock lock(m_transfer->mutex);
        WaitOrThrow(lock, [this] { return !m_transfer->answer.body.empty() || m_transfer->ended; });
        m_piece = m_transfer->TakeBody();
        m_pieceOffset = 0;

        // An empty piece means that the transfer has ended: either the body is complete, or the connection
        // was lost before that.
        if (m_piece.empty() && m_transfer->answer.outcome == HttpOutcome::NoConnection) {
            throw NetworkError(m_transfer->answer.error, m_status);
        }
    }

    const size_t count = std::min(size, m_piece.size() - m_pieceOffset);
    m_piece.copy(buffer, count, m_pieceOffset);
    m_pieceOffset += count;
    return count;
}

/// Blocks until `condition` is true. Throws a NetworkError after a timeout or an abort. An abort ends the
/// transfer, so `condition` must be true then.
template <typename Condition>
void HttpStream::WaitOrThrow(std::unique_lock<std::mutex>& lock, Condition condition) {
    const bool isInTime = m_transfer->changed.wait_for(lock, m_timeout, condition);
    if (isInTime && !m_transfer->aborted) return;

    // Drop the connection after a timeout, too. Abort() locks the same mutex, so unlock it first.
    lock.unlock();
    Abort();
    throw NetworkError(isInTime ? "The request was aborted" : "The server took too long", m_status);
}

std::optional<uint64_t> HttpStream::Length() const {
    return ParseInteger<uint64_t>(m_headers["Content-Length"]);
}

}  // namespace engine
