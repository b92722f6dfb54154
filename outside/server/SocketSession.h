#pragma once

#include "outside/server/Request.h"
#include "outside/server/Site.h"
#include "outside/server/TcpStream.h"

#include <deque>
#include <functional>
#include <memory>
#include <string>
#include <type_traits>

namespace outside {

/// Serves one open WebSocket: reads messages until the connection ends, and sends what Socket has queued.
class SocketSession : public std::enable_shared_from_this<SocketSession> {
public:
    using Opening = beast::http::request<beast::http::string_body>;

    SocketSession(TcpStream tcpStream, Site& site);

    /// Accepts the opening request, passes the new socket to `handler`, and returns when the connection has
    /// ended.
    net::awaitable<void> Run(Opening opening, Request request, LocalServer::SocketHandler handler);

private:
    friend class Socket;

    /// A message or a part of one. If `closeCode` isn't 0, a close message with `bytes` as its reason.
    struct Outgoing {
        std::string bytes;
        bool binary = false;
        bool isMessageEnd = true;
        int closeCode = 0;

        size_t BytesInMemory() const { return sizeof *this + bytes.size(); }
    };

    net::awaitable<beast::error_code> ReadMessages();
    template <class... Args>
    void Call(std::function<void(Args...)> callback, const std::type_identity_t<Args>&... args);
    void Queue(Outgoing outgoing);
    static net::awaitable<void> SendQueued(std::shared_ptr<SocketSession> self);
    void UpdateMemoryUse();
    void CloseToFreeMemory();

    beast::websocket::stream<TcpStream> m_stream;
    Site& m_site;
    /// The part of the current incoming message that has arrived.
    beast::flat_buffer m_received;
    std::deque<Outgoing> m_queue;
    /// Bytes in `m_queue` and in the message that is being sent.
    size_t m_waitingBytes = 0;
    MemoryUse m_memoryUse;
    /// Whether SendQueued() is running.
    bool m_sending = false;
    std::function<void(const std::string& message, bool binary)> m_onMessage;
    std::function<void(int code, const std::string& reason)> m_onClose;
};

}  // namespace outside
