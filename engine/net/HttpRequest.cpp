#include "engine/net/HttpRequest.h"

#include "engine/net/Transfer.h"

namespace engine {

HttpRequest::HttpRequest(std::shared_ptr<Transfer> transfer, ChunkHandler onChunk)
    : m_transfer(std::move(transfer)), m_onChunk(std::move(onChunk)) {}

HttpRequest::~HttpRequest() { Abort(); }

std::shared_ptr<HttpRequest> HttpRequest::Send(HttpCall call, ChunkHandler onChunk, AddressCheck check) {
    // So much may wait until the handler runs again.
    constexpr size_t Window = 4 << 20;
    const auto transfer = std::make_shared<Transfer>(onChunk ? Window : 0, std::move(check));
    Transfer::Start(transfer, std::move(call));
    return std::shared_ptr<HttpRequest>(new HttpRequest(transfer, std::move(onChunk)));
}

bool HttpRequest::KeepWaiting() {
    if (m_answer.outcome != HttpOutcome::None) return false;
    if (!m_transfer->news.exchange(false)) return true;

    // The handler may let go of the last holder.
    const auto self = shared_from_this();
    std::string chunk;
    bool ended = false;
    {
        std::lock_guard lock(m_transfer->mutex);
        if (m_onChunk) chunk = m_transfer->TakeBody();
        ended = m_transfer->ended;
    }
    // A handler that fails must not lose the end.
    if (ended) m_transfer->news = true;
    if (!chunk.empty() && !m_transfer->aborted) m_onChunk(chunk);
    if (!ended) return true;
    // Nobody writes there any more.
    m_answer = std::move(m_transfer->answer);
    if (m_answer.outcome == HttpOutcome::NoConnection) m_answer.body.clear();
    return false;
}

const HttpAnswer& HttpRequest::Wait() {
    while (KeepWaiting()) {
        std::unique_lock lock(m_transfer->mutex);
        m_transfer->changed.wait(lock, [this] { return m_transfer->news.load(); });
    }
    return m_answer;
}

void HttpRequest::Abort() { m_transfer->Abort(); }

}  // namespace engine
