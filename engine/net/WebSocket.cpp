#include "engine/net/WebSocket.h"

#include <stdexcept>

#include "engine/base/Errors.h"
#include "engine/net/SocketCore.h"

namespace engine {

namespace {

constexpr const char* NotOpenError = "The WebSocket isn't open";

}  // namespace

// --- Steps

/// Returns whether the operation is still running.
bool SocketStep::KeepWaiting() {
    if (m_isOver) return false;

    // Lock the mutex only if something has changed since the last call.
    const uint64_t changes = m_core->changes;
    const bool hasChanged = changes != m_checkedChanges;
    if (!hasChanged) return true;
    m_checkedChanges = changes;

    std::lock_guard lock(m_core->mutex);
    m_isOver = m_checkOperation(*m_core, m_error);
    return !m_isOver;
}

void SocketStep::Wait(std::stop_token cancel) {
    if (!m_isOver) {
        std::unique_lock lock(m_core->mutex);
        m_isOver = m_core->changed.wait(lock, cancel, [this] { return m_checkOperation(*m_core, m_error); });
    }
    if (!m_isOver) throw NetworkError("Waiting for the WebSocket was cancelled");
    if (!m_error.empty()) throw NetworkError(m_error);
}

SocketPart::SocketPart(std::shared_ptr<SocketCore> core, size_t maxBytes)
    : SocketStep(std::move(core), [this, maxBytes](SocketCore& core, std::string& error) {
          return TryReceive(core, maxBytes, error);
      }) {}

/// Returns whether this step is over: it has received the next part, or can't receive one any more. Sets
/// `error` if that is a failure.
bool SocketPart::TryReceive(SocketCore& core, size_t maxBytes, std::string& error) {
    if (!core.received.empty()) {
        SocketCore::Part part = core.TakePart(maxBytes);
        kind = part.kind;
        bytes = std::move(part.bytes);
        last = part.last;
        return true;
    }

    const bool wasNeverOpened = core.state == SocketState::None;
    if (wasNeverOpened) {
        error = NotOpenError;
        return true;
    }
    if (!core.ended) return false;

    // The connection has ended, and everything that arrived before has been read. The caller notices this by
    // `kind`, which is still Close, its initial value.
    if (core.finalState == SocketState::Aborted) error = core.error;
    core.SetFinalStateIfAllRead();
    return true;
}

// --- The socket

namespace {

/// Returns the step for an operation that fails at once, because the socket isn't open.
std::shared_ptr<SocketStep> NotOpenStep(const std::shared_ptr<SocketCore>& core) {
    const auto isOver = [](SocketCore&, std::string& error) {
        error = NotOpenError;
        return true;
    };
    return std::make_shared<SocketStep>(core, isOver);
}

/// Returns a step that is over when `count` messages have been sent, and fails if the connection ends before.
std::shared_ptr<SocketStep> SentStep(const std::shared_ptr<SocketCore>& core, uint64_t count) {
    const auto isOver = [count](SocketCore& core, std::string& error) {
        if (core.sent >= count) return true;
        if (!core.ended) return false;

        // The connection has ended before the message was sent. Make sure that WebSocket::State() shows that.
        error = core.error;
        core.SetFinalStateIfAllRead();
        return true;
    };
    return std::make_shared<SocketStep>(core, isOver);
}

/// Returns a step that is over when the connection has ended, and fails if it wasn't closed properly.
std::shared_ptr<SocketStep> ClosedStep(const std::shared_ptr<SocketCore>& core) {
    const auto isOver = [](SocketCore& core, std::string& error) {
        if (!core.ended) return false;

        const bool wasClosedProperly = core.finalState != SocketState::Aborted;
        if (!wasClosedProperly) error = core.error;
        // Make sure that WebSocket::State() shows the end.
        core.SetFinalStateIfAllRead();
        return true;
    };
    return std::make_shared<SocketStep>(core, isOver);
}

/// Queues a message or the close message, and returns the step that waits for it.
std::shared_ptr<SocketStep> Send(const std::shared_ptr<SocketCore>& core, SocketCore::Outgoing outgoing) {
    std::lock_guard lock(core->mutex);
    if (core->state != SocketState::Open) return NotOpenStep(core);

    const bool isClose = outgoing.kind == SocketPartKind::Close;
    if (isClose) {
        // While received parts are unread, the state stays Open even if the connection has ended. There is
        // nothing left to close then.
        core->state = core->ended ? core->finalState : SocketState::Closing;
    }

    ++core->queued;
    if (const auto connection = core->connection.lock()) connection->Send(std::move(outgoing));
    // Messages are sent in order, so this one has been sent when `sent` reaches the current `queued`.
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

    const auto isOpenOrFailed = [](SocketCore& core, std::string& error) {
        if (core.state == SocketState::Aborted) error = core.error;
        return core.state != SocketState::Connecting;
    };
    return std::make_shared<SocketStep>(m_core, isOpenOrFailed);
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

std::shared_ptr<SocketPart> WebSocket::Receive(size_t maxBytes) {
    return std::make_shared<SocketPart>(m_core, maxBytes);
}

void WebSocket::Abort() {
    std::lock_guard lock(m_core->mutex);
    m_core->Abort("The connection was aborted");
}

}  // namespace engine
