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
    if (state == SocketState::Closed || state == SocketState::Aborted) return;
    state = SocketState::Aborted;
    received.clear();
    ended = true;
    end = SocketState::Aborted;
    error = std::move(reason);
    if (const auto line = connection.lock()) line->Drop();
    NotifyWaiters();
}

SocketCore::Part SocketCore::TakePart(size_t most) {
    Part& next = received.front();
    Part taken{next.kind, next.bytes.substr(0, most), false};
    if (taken.bytes.size() < next.bytes.size()) {
        next.bytes.erase(0, most);
    } else {
        taken.last = next.last;
        received.pop_front();
    }
    m_waiting -= taken.bytes.size();
    if (m_full && m_waiting < MaxUnread / 2) {
        m_full = false;
        if (const auto line = connection.lock()) line->ResumeReading();
    }
    return taken;
}

void SocketCore::EndIfDrained() {
    if (!ended || !received.empty() || state == end) return;
    state = end;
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
    if (ended) return true;
    m_waiting += part.bytes.size();
    received.push_back(std::move(part));
    m_full = m_waiting >= MaxUnread;
    NotifyWaiters();
    return !m_full;
}

void SocketCore::OnEnded(SocketState how, std::string reason) {
    std::lock_guard lock(mutex);
    if (ended) return;
    ended = true;
    end = how;
    error = std::move(reason);
    // An open socket stays Open until everything received has been read. EndIfDrained() then sets its final
    // state.
    if (state != SocketState::Open) state = how;
    NotifyWaiters();
}

}  // namespace engine
