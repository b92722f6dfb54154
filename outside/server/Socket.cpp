#include "outside/server/Socket.h"

#include "outside/server/SocketSession.h"

#include <boost/asio/co_spawn.hpp>
#include <boost/asio/detached.hpp>
#include <boost/asio/steady_timer.hpp>

#include <algorithm>
#include <stdexcept>
#include <tuple>
#include <utility>

namespace outside {

namespace websocket = beast::websocket;

/// Maximum length in bytes of the reason in a close message. WebSocket allows no more.
static constexpr size_t MaxReasonSize = 123;

Socket::Socket(std::weak_ptr<SocketSession> session) : m_session(std::move(session)) {}

void Socket::OnMessage(std::function<void(const std::string& message, bool binary)> handler) const {
    if (auto session = m_session.lock()) session->m_onMessage = std::move(handler);
}

void Socket::OnClose(std::function<void(int code, const std::string& reason)> handler) const {
    if (auto session = m_session.lock()) session->m_onClose = std::move(handler);
}

void Socket::SendText(std::string text, bool last) const {
    if (auto session = m_session.lock())
        session->Queue({.bytes = std::move(text), .binary = false, .isMessageEnd = last});
}

void Socket::SendBinary(std::string bytes, bool last) const {
    if (auto session = m_session.lock())
        session->Queue({.bytes = std::move(bytes), .binary = true, .isMessageEnd = last});
}

size_t Socket::QueuedMessages() const {
    const auto session = m_session.lock();
    return session ? session->m_queue.size() : 0;
}

void Socket::Close(int code, const std::string& reason) const {
    if (reason.size() > MaxReasonSize) throw std::invalid_argument("the reason for closing is too long");
    if (auto session = m_session.lock()) session->Queue({.bytes = reason, .closeCode = code});
}

void Socket::Abort() const {
    if (auto session = m_session.lock()) session->m_stream.next_layer().Close();
}

SocketSession::SocketSession(TcpStream stream, Site& site)
    : m_stream(std::move(stream)),
      m_site(site),
      m_memoryUse(site.memoryUse, [this] { CloseToFreeMemory(); }) {
    m_stream.read_message_max(limits::Message);
}

net::awaitable<void> SocketSession::Run(Opening opening, Request request,
                                        LocalServer::SocketHandler handler) {
    co_await m_stream.async_accept(opening, net::use_awaitable);
    Call<const Request&, Socket>(handler, request, Socket(weak_from_this()));
    const beast::error_code error = co_await ReadMessages();

    // If the client's close message has a code, report that code. Don't rely on `error` alone: if this side
    // has closed first, `error` isn't `closed`, even if the client has answered with a close message.
    const bool hasClientClosedFirst = error == websocket::error::closed;
    const int defaultCode =
        hasClientClosedFirst ? websocket::close_code::no_status : websocket::close_code::abnormal;
    const int code = m_stream.reason().code ? m_stream.reason().code : defaultCode;
    const std::string reason = m_stream.reason().reason.c_str();

    m_stream.next_layer().Close();
    // Both callbacks may own the same object. Release this one first, so that the object is destroyed as soon
    // as `m_onClose` has run.
    m_onMessage = nullptr;
    Call(std::exchange(m_onClose, nullptr), code, reason);
}

/// Passes incoming messages to `m_onMessage` until the connection ends. Returns the error that has ended it.
net::awaitable<beast::error_code> SocketSession::ReadMessages() {
    constexpr size_t DefaultLimit = 0;
    net::steady_timer pause(m_stream.get_executor());
    for (;;) {
        const auto [error, size] =
            co_await m_stream.async_read_some(m_received, DefaultLimit, net::as_tuple(net::use_awaitable));
        if (error) co_return error;
        UpdateMemoryUse();
        if (!m_stream.is_message_done()) continue;

        const std::string message = beast::buffers_to_string(m_received.data());
        m_received = {};
        UpdateMemoryUse();

        // Measure how much data the message adds to WebSockets that are still busy with earlier data.
        const uint64_t totalBefore = m_site.totalBacklogBytes;
        Call(m_onMessage, message, m_stream.got_binary());
        const uint64_t addedBytes = m_site.totalBacklogBytes - totalBefore;
        if (addedBytes == 0) continue;

        // Read the next message only after the time that sending the added data should take. All WebSockets
        // that are paused share the speed at which the server can send.
        ++m_site.pausedSockets;
        pause.expires_after(std::chrono::microseconds(addedBytes * m_site.pausedSockets / limits::SendRate));
        co_await pause.async_wait(net::as_tuple(net::use_awaitable));
        --m_site.pausedSockets;
    }
}

void SocketSession::UpdateMemoryUse() { m_memoryUse.Set(m_received.size() + m_waitingBytes); }

/// Called by MemoryUse if all connections together hold too much data.
void SocketSession::CloseToFreeMemory() {
    m_site.log("socket: closed, because too much unsent or incomplete data was waiting in memory");
    m_queue.clear();
    m_waitingBytes = 0;
    m_stream.next_layer().Close();
}

/// Runs a callback of the route, if there is one. If it throws, closes the WebSocket with code 1011. `args`
/// are converted to the types that the callback expects.
template <class... Args>
void SocketSession::Call(std::function<void(Args...)> callback, const std::type_identity_t<Args>&... args) {
    try {
        if (callback) callback(args...);
    } catch (const std::exception& error) {
        m_site.log("socket: a handler has failed");
        Queue({.bytes = std::string(error.what()).substr(0, MaxReasonSize),
               .closeCode = websocket::close_code::internal_error});
    }
}

/// Sends a message after those that are queued already. Returns at once.
void SocketSession::Queue(Outgoing outgoing) {
    m_waitingBytes += outgoing.BytesInMemory();
    // Count as backlog only what is queued behind other messages: an idle connection can send at once.
    if (m_sending) m_site.totalBacklogBytes += limits::MessageOverhead + outgoing.bytes.size();
    m_queue.push_back(std::move(outgoing));
    UpdateMemoryUse();

    // If SendQueued() is running, it sends this message, too.
    if (m_sending) return;
    m_sending = true;
    net::co_spawn(m_stream.get_executor(), SendQueued(shared_from_this()), net::detached);
}

/// Sends messages until `m_queue` is empty. `self` keeps this object alive meanwhile.
net::awaitable<void> SocketSession::SendQueued(std::shared_ptr<SocketSession> self) {
    // Errors are ignored here: ReadMessages() gets them, too, and ends.
    const auto withoutThrowing = net::as_tuple(net::use_awaitable);
    while (!self->m_queue.empty()) {
        Outgoing next = std::move(self->m_queue.front());
        self->m_queue.pop_front();
        if (next.closeCode) {
            websocket::close_reason reason(websocket::close_code(next.closeCode), next.bytes);
            co_await self->m_stream.async_close(reason, withoutThrowing);
        } else {
            self->m_stream.binary(next.binary);
            co_await self->m_stream.async_write_some(next.isMessageEnd, net::buffer(next.bytes),
                                                     withoutThrowing);
        }

        // If the connection was cut off meanwhile, `m_waitingBytes` is 0 already.
        self->m_waitingBytes -= std::min(self->m_waitingBytes, next.BytesInMemory());
        self->UpdateMemoryUse();
    }
    self->m_sending = false;
}

}  // namespace outside
