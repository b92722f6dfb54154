#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>

namespace outside {

class SocketSession;

/// The server's end of one WebSocket, a handle that copies freely.
///
/// It doesn't keep the connection alive: on a closed one every call does nothing, so a callback may hold
/// the socket it belongs to. Use it on the server's thread (see LocalServer::Run).
class Socket {
public:
    explicit Socket(std::weak_ptr<SocketSession> session);

    /// Whole messages. Set it inside the handler of the opening, or early messages are lost.
    void OnMessage(std::function<void(const std::string& message, bool binary)> handler) const;
    /// Runs once at the end. The code is 1006 when the connection broke without a closing message,
    /// 1005 when that gave none.
    void OnClose(std::function<void(int code, const std::string& reason)> handler) const;

    /// Messages leave in the order given. Without `last` the next call continues the same message.
    void SendText(std::string text, bool last = true) const;
    void SendBinary(std::string bytes, bool last = true) const;
    /// How many of them haven't left yet.
    size_t Waiting() const;

    /// After everything that waits to be sent. A reason longer than 123 bytes is refused.
    void Close(int code = 1000, const std::string& reason = "") const;
    /// Closes the connection at once, without a closing message.
    void Abort() const;

private:
    std::weak_ptr<SocketSession> m_session;
};

}  // namespace outside
