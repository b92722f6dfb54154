#include "engine/net/HttpRequest.h"

#include "engine/net/Transfer.h"

namespace engine {

HttpRequest::HttpRequest(std::shared_ptr<Transfer> transfer, ChunkHandler onChunk)
    : m_transfer(std::move(transfer)), m_onChunk(std::move(onChunk)) {}

HttpRequest::~HttpRequest() { Abort(); }

std::shared_ptr<HttpRequest> HttpRequest::Send(HttpCall call, ChunkHandler onChunk, AddressCheck check) {
    // The download pauses while this many bytes wait for `onChunk`. Without `onChunk`, it never pauses,
    // because the whole body is collected for Answer().
    constexpr size_t MaxUnreadChunks = 4 << 20;
    const size_t maxUnread = onChunk ? MaxUnreadChunks : Transfer::NoLimit;

    const auto transfer = std::make_shared<Transfer>(maxUnread, std::move(check));
    Transfer::Start(transfer, std::move(call));
    return std::shared_ptr<HttpRequest>(new HttpRequest(transfer, std::move(onChunk)));
}

/// Passes what has arrived to `m_onChunk`, and returns whether the request is still running.
bool HttpRequest::KeepWaiting() {
    const bool isOver = m_answer.outcome != HttpOutcome::None;
    if (isOver) return false;

    const bool hasUpdate = m_transfer->hasUpdate.exchange(false);
    if (!hasUpdate) return true;

    // Keep this object alive: `m_onChunk` may release the last reference to it.
    const auto self = shared_from_this();

    std::string chunk;
    bool hasEnded = false;
    {
        std::lock_guard lock(m_transfer->mutex);
        if (m_onChunk) chunk = m_transfer->TakeBody();
        hasEnded = m_transfer->ended;
    }

    // If `m_onChunk` throws, the next call has to handle the end of the transfer. So set `hasUpdate` again.
    if (hasEnded) m_transfer->hasUpdate = true;
    // After an abort, `m_onChunk` isn't called any more.
    if (!chunk.empty() && !m_transfer->aborted) m_onChunk(chunk);
    if (!hasEnded) return true;

    // No lock is needed: the transfer thread doesn't write to the answer any more.
    m_answer = std::move(m_transfer->answer);
    // Don't hand out the part of a body that arrived before the connection was lost.
    if (m_answer.outcome == HttpOutcome::NoConnection) m_answer.body.clear();
    return false;
}

const HttpAnswer& HttpRequest::Wait() {
    // KeepWaiting() handles what has arrived. After each call, sleep until the transfer
    // thread sets `hasUpdate` again.
    while (KeepWaiting()) {
        std::unique_lock lock(m_transfer->mutex);
        m_transfer->changed.wait(lock, [this] { return m_transfer->hasUpdate.load(); });
    }
    return m_answer;
}

void HttpRequest::Abort() { m_transfer->Abort(); }

}  // namespace engine
