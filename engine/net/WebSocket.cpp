#include "engine/net/WebSocket.h"

#include <stdexcept>

#include "engine/base/Errors.h"
#include "engine/net/SocketCore.h"

namespace engine {

namespace {

constexpr const char* NotOpen = "The WebSocket isn't open";

}  // namespace

// --- Steps

bool SocketStep::KeepWaiting() {
    if (m_over) return false;

    // Lock the mutex only if something has changed since the last call.
    const uint64_t changes = m_core->changes;
    const bool hasChanged = changes != m_checkedChanges;
    if (!hasChanged) return true;
    m_checkedChanges = changes;

    std::lock_guard lock(m_core->mutex);
    m_over = m_isOver(*m_core, m_error);
    return !m_over;
}

void SocketStep::Wait(std::stop_token cancel) {
    if (!m_over) {
        std::unique_lock lock(m_core->mutex);
        m_over = m_core->changed.wait(lock, cancel, [this] { return m_isOver(*m_core, m_error); });
    }
    if (!m_over) throw NetworkError("Waiting for the WebSocket was cancelled");
    if (!m_error.empty()) throw NetworkError(m_error);
}

SocketPart::SocketPart(std::shared_ptr<SocketCore> core, size_t most)
    : SocketStep(std::move(core), [this, most](SocketCore& core, std::string& error) {
          return TryReceive(core, most, error);
      }) {}

bool SocketPart::TryReceive(SocketCore& core, size_t most, std::string& error) {
    if (!core.received.empty()) {
        SocketCore::Part part = core.TakePart(most);
        kind = part.kind;
        bytes = std::move(part.bytes);
        last = part.last;
        return true;
    }

    const bool wasNeverOpened = core.state == SocketState::None;
    if (wasNeverOpened) {
        error = NotOpen;
        return true;
    }
    if (!core.ended) return false;

    // Everything that arrived before the end has been read. This piece keeps the kind Close.
    if (core.finalState == SocketState::Aborted) error = core.error;
    core.SetFinalStateIfAllRead();
    return true;
}

// --- The socket

namespace {

/// Returns a step that fails at once.
std::shared_ptr<SocketStep> NotOpenStep(const std::shared_ptr<SocketCore>& core) {
    return std::make_shared<SocketStep>(core, [](SocketCore&, std::string& error) {
        error = NotOpen;
        return true;
    });
}

/// Returns a step that is over when `count` messages have been sent, and fails if the connection ends before.
std::shared_ptr<SocketStep> SentStep(const std::shared_ptr<SocketCore>& core, uint64_t count) {
    return std::make_shared<SocketStep>(core, [count](SocketCore& core, std::string& error) {
        if (core.sent >= count) return true;
        if (!core.ended) return false;
        error = core.error;
        core.SetFinalStateIfAllRead();
        return true;
    });
}

/// Returns a step that is over when the connection has ended, and fails if it wasn't closed properly.
std::shared_ptr<SocketStep> ClosedStep(const std::shared_ptr<SocketCore>& core) {
    return std::make_shared<SocketStep>(core, [](SocketCore& core, std::string& error) {
        if (!core.ended) return false;
        if (core.finalState == SocketState::Aborted) error = core.error;
        core.SetFinalStateIfAllRead();
        return true;
    });
}

/// Queues a message or the close message, and returns the step that waits for it.
std::shared_ptr<SocketStep> Send(const std::shared_ptr<SocketCore>& core, SocketCore::Outgoing outgoing) {
    std::lock_guard lock(core->mutex);
    if (core->state != SocketState::Open) return NotOpenStep(core);

    const bool isClose = outgoing.kind == SocketPartKind::Close;
    if (isClose) {
        // The connection may have ended already: the state stays Open while received parts are unread.
        core->state = core->ended ? core->finalState : SocketState::Closing;
    }

    ++core->queued;
    if (const auto connection = core->connection.lock()) connection->Send(std::move(outgoing));
    return isClose ? ClosedStep(core) : SentStep(core, core->queued);
}

}  // namespace

WebSocket::WebSocket(std::chrono::milliseconds timeout)
    : m_core(std::make_shared<SocketCore>()), m_timeout(timeout) {}

WebSocket::~WebSocket() { Abort(); }

SocketState WebSocket::State() const { return m_core->state; }

std::shared_ptr<SocketStep> WebSocket::Open(std::string_view address, HttpHeaders headers) {
    std::lock_guard lock(m_core->mutex);
    if (m_core->state != SocketState::None) throw std::logic_error("A WebSocket can be opened only once");
    m_core->state = SocketState::Connecting;

    const auto url = Url::Parse(address);
    const bool isWebSocketUrl = url && (url->scheme == "ws" || url->scheme == "wss");
    if (isWebSocketUrl) {
        m_core->connection = ConnectSocket(m_core, *url, std::move(headers), m_timeout);
    } else {
        m_core->Abort("The address isn't a WebSocket URL");
    }
    return std::make_shared<SocketStep>(m_core, [](SocketCore& core, std::string& error) {
        if (core.state == SocketState::Aborted) error = core.error;
        return core.state != SocketState::Connecting;
    });
}

std::shared_ptr<SocketStep> WebSocket::SendText(std::string text) {
    return Send(m_core, {SocketPartKind::Text, std::move(text)});
}

std::shared_ptr<SocketStep> WebSocket::SendBinary(std::string bytes) {
    return Send(m_core, {SocketPartKind::Binary, std::move(bytes)});
}

std::shared_ptr<SocketStep> WebSocket::Close(uint16_t status, std::string description) {
    // A close message has room for 125 bytes. The status takes two of them.
    constexpr size_t MostBytes = 123;
    if (description.size() > MostBytes)
        throw InvalidArgumentError("The reason for closing a WebSocket can have at most 123 bytes");
    return Send(m_core, {SocketPartKind::Close, std::move(description), status});
}

std::shared_ptr<SocketPart> WebSocket::Receive(size_t most) {
    return std::make_shared<SocketPart>(m_core, most);
}

void WebSocket::Abort() {
    std::lock_guard lock(m_core->mutex);
    m_core->Abort("The connection was aborted");
}

}  // namespace engine
