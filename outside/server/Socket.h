#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>

namespace outside {

class SocketSession;

/// Handle to the server's end of one WebSocket. Copies refer to the same WebSocket.
///
/// A handle doesn't keep the connection alive, so the socket's own callbacks may store a copy. After the
/// connection has closed, all calls do nothing. Use it on the server's thread (see LocalServer::Run).
class Socket {
public:
    explicit Socket(std::weak_ptr<SocketSession> session);

    /// Sets the callback for incoming messages, which gets each message as a whole. Call this inside the
    /// SocketHandler, or the first messages are lost.
    void OnMessage(std::function<void(const std::string& message, bool binary)> handler) const;
    /// Sets the callback that runs once when the connection has ended. `code` is 1006 if the connection broke
    /// without a close message, and 1005 if the close message had no code.
    void OnClose(std::function<void(int code, const std::string& reason)> handler) const;

    /// The next two functions queue a message. Messages are sent in order. If `last` is false, the next call
    /// continues the same message.
    void SendText(std::string text, bool last = true) const;
    void SendBinary(std::string bytes, bool last = true) const;
    /// Returns how many queued messages aren't sent yet.
    size_t QueuedMessages() const;

    /// Closes the connection after all queued messages are sent. Throws std::invalid_argument if `reason` is
    /// longer than 123 bytes.
    void Close(int code = 1000, const std::string& reason = "") const;
    /// Closes the connection at once, without a close message.
    void Abort() const;

private:
    std::weak_ptr<SocketSession> m_session;
};

}  // namespace outside
