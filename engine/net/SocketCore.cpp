#include "engine/net/SocketCore.h"

#include <utility>

namespace engine {

namespace {

/// Number of unread bytes at which receiving pauses.
constexpr size_t MaxUnread = 1024 * 1024;

}  // namespace

void SocketCore::NotifyWaiters() {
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
    NotifyWaiters();
}

SocketCore::Part SocketCore::TakePart(size_t most) {
    Part& next = received.front();
    Part taken{.kind = next.kind, .bytes = next.bytes.substr(0, most), .last = false};
    const bool hasMore = taken.bytes.size() < next.bytes.size();
    if (hasMore) {
        next.bytes.erase(0, most);
    } else {
        taken.last = next.last;
        received.pop_front();
    }

    m_unreadBytes -= taken.bytes.size();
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
    NotifyWaiters();
}

void SocketCore::OnOpened() {
    std::lock_guard lock(mutex);
    if (ended) return;
    state = SocketState::Open;
    NotifyWaiters();
}

void SocketCore::OnSent() {
    std::lock_guard lock(mutex);
    ++sent;
    NotifyWaiters();
}

bool SocketCore::OnReceived(Part part) {
    std::lock_guard lock(mutex);
    // Drop what still arrives after the end.
    if (ended) return true;

    m_unreadBytes += part.bytes.size();
    received.push_back(std::move(part));
    m_isReadingPaused = m_unreadBytes >= MaxUnread;
    NotifyWaiters();
    return !m_isReadingPaused;
}

void SocketCore::OnEnded(SocketState how, std::string reason) {
    std::lock_guard lock(mutex);
    if (ended) return;
    ended = true;
    finalState = how;
    error = std::move(reason);
    // An open socket stays Open until everything received has been read. SetFinalStateIfAllRead() then sets
    // its final state.
    if (state != SocketState::Open) state = how;
    NotifyWaiters();
}

}  // namespace engine
