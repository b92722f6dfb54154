#include "engine/net/SocketCore.h"

#include <utility>

namespace engine {

namespace {

/// Number of unread bytes at which receiving pauses.
constexpr size_t MaxUnread = 1024 * 1024;

}  // namespace

void SocketCore::NotifyWaitingCallers() {
    ++changes;
    changed.notify_all();
}

void SocketCore::Abort(std::string reason) {
    const bool isOver = state == SocketState::Closed || state == SocketState::Aborted;
    if (isOver) return;

    state = SocketState::Aborted;
    received.clear();
    ended = true;
    finalState = SocketState::Aborted;
    error = std::move(reason);
    if (const auto existing = connection.lock()) existing->Drop();
    NotifyWaitingCallers();
}

SocketCore::Part SocketCore::TakePart(size_t maxBytes) {
    Part& next = received.front();
    Part taken{.kind = next.kind, .bytes = next.bytes.substr(0, maxBytes), .last = false};
    const bool hasMore = taken.bytes.size() < next.bytes.size();
    if (hasMore) {
        next.bytes.erase(0, maxBytes);
    } else {
        taken.last = next.last;
        received.pop_front();
    }

    m_unreadBytes -= taken.bytes.size();
    // Resume only when half of the limit is free, or reading would soon pause again.
    const bool canResume = m_isReadingPaused && m_unreadBytes < MaxUnread / 2;
    if (canResume) {
        m_isReadingPaused = false;
        if (const auto existing = connection.lock()) existing->ResumeReading();
    }
    return taken;
}

void SocketCore::SetFinalStateIfAllRead() {
    const bool isAllRead = ended && received.empty();
    if (!isAllRead || state == finalState) return;

    state = finalState;
    NotifyWaitingCallers();
}

void SocketCore::OnOpened() {
    std::lock_guard lock(mutex);
    // The socket may have been aborted while it was being opened.
    if (ended) return;
    state = SocketState::Open;
    NotifyWaitingCallers();
}

void SocketCore::OnSent() {
    std::lock_guard lock(mutex);
    ++sent;
    NotifyWaitingCallers();
}

bool SocketCore::OnReceived(Part part) {
    std::lock_guard lock(mutex);
    // Drop what still arrives after the end.
    if (ended) return true;

    m_unreadBytes += part.bytes.size();
    received.push_back(std::move(part));
    m_isReadingPaused = m_unreadBytes >= MaxUnread;
    NotifyWaitingCallers();
    return !m_isReadingPaused;
}

void SocketCore::OnEnded(SocketState how, std::string reason) {
    std::lock_guard lock(mutex);
    // Keep the first reason. The connection may report the end again when its coroutines fail.
    if (ended) return;
    ended = true;
    finalState = how;
    error = std::move(reason);
    // Callers read only while the socket is Open. So it stays Open until they have read everything;
    // SetFinalStateIfAllRead() then sets its final state.
    if (state != SocketState::Open) state = how;
    NotifyWaitingCallers();
}

}  // namespace engine
