#include "engine/net/SocketCore.h"

#include <utility>

namespace engine {

namespace {

/// How many received bytes may wait for a reader.
constexpr size_t Room = 1024 * 1024;

}  // namespace

void SocketCore::Tell() {
    ++changes;
    changed.notify_all();
}

void SocketCore::Break(std::string reason) {
    if (state == SocketState::Closed || state == SocketState::Aborted) return;
    state = SocketState::Aborted;
    received.clear();
    ended = true;
    end = SocketState::Aborted;
    error = std::move(reason);
    if (const auto line = connection.lock()) line->Drop();
    Tell();
}

SocketCore::Part SocketCore::Take(size_t most) {
    Part& next = received.front();
    Part taken{next.kind, next.bytes.substr(0, most), false};
    if (taken.bytes.size() < next.bytes.size()) {
        next.bytes.erase(0, most);
    } else {
        taken.last = next.last;
        received.pop_front();
    }
    m_waiting -= taken.bytes.size();
    if (m_full && m_waiting < Room / 2) {
        m_full = false;
        if (const auto line = connection.lock()) line->ReadOn();
    }
    return taken;
}

void SocketCore::AdmitEnd() {
    if (!ended || !received.empty() || state == end) return;
    state = end;
    Tell();
}

void SocketCore::Opened() {
    std::lock_guard lock(mutex);
    if (ended) return;
    state = SocketState::Open;
    Tell();
}

void SocketCore::Sent() {
    std::lock_guard lock(mutex);
    ++sent;
    Tell();
}

bool SocketCore::Received(Part part) {
    std::lock_guard lock(mutex);
    if (ended) return true;
    m_waiting += part.bytes.size();
    received.push_back(std::move(part));
    m_full = m_waiting >= Room;
    Tell();
    return !m_full;
}

void SocketCore::Ended(SocketState how, std::string reason) {
    std::lock_guard lock(mutex);
    if (ended) return;
    ended = true;
    end = how;
    error = std::move(reason);
    // An open one stays open until its reader has got everything.
    if (state != SocketState::Open) state = how;
    Tell();
}

}  // namespace engine
