#include "engine/net/HttpRequest.h"

#include "engine/net/Transfer.h"

namespace engine {

HttpRequest::HttpRequest(std::shared_ptr<Transfer> transfer, ChunkHandler onChunk)
    : m_transfer(std::move(transfer)), m_onChunk(std::move(onChunk)) {}

HttpRequest::~HttpRequest() { Abort(); }

std::shared_ptr<HttpRequest> HttpRequest::Send(HttpCall call, ChunkHandler onChunk, AddressCheck check) {
    // The download pauses while this many bytes wait for `onChunk`.
    constexpr size_t Window = 4 << 20;
    const auto transfer = std::make_shared<Transfer>(onChunk ? Window : 0, std::move(check));
    Transfer::Start(transfer, std::move(call));
    return std::shared_ptr<HttpRequest>(new HttpRequest(transfer, std::move(onChunk)));
}

bool HttpRequest::KeepWaiting() {
    if (m_answer.outcome != HttpOutcome::None) return false;
    if (!m_transfer->hasUpdate.exchange(false)) return true;

    // Keep this object alive: `m_onChunk` may release the last reference to it.
    const auto self = shared_from_this();
    std::string chunk;
    bool ended = false;
    {
        std::lock_guard lock(m_transfer->mutex);
        if (m_onChunk) chunk = m_transfer->TakeBody();
        ended = m_transfer->ended;
    }
    // Set `hasUpdate` again, so that the next call sees the end of the transfer even if `m_onChunk` throws.
    if (ended) m_transfer->hasUpdate = true;
    if (!chunk.empty() && !m_transfer->aborted) m_onChunk(chunk);
    if (!ended) return true;
    // No lock is needed: the transfer thread doesn't write to the answer any more.
    m_answer = std::move(m_transfer->answer);
    if (m_answer.outcome == HttpOutcome::NoConnection) m_answer.body.clear();
    return false;
}

const HttpAnswer& HttpRequest::Wait() {
    while (KeepWaiting()) {
        std::unique_lock lock(m_transfer->mutex);
        m_transfer->changed.wait(lock, [this] { return m_transfer->hasUpdate.load(); });
    }
    return m_answer;
}

void HttpRequest::Abort() { m_transfer->Abort(); }

}  // namespace engine
