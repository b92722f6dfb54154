#pragma once

#include <memory>
#include <string>
#include <vector>

#include "engine/net/WebSocket.h"

namespace LOM::Moxel {

/// A WebSocket connection for text messages. Sending a message opens the connection again if it was lost.
///
/// This object handles incoming messages once a frame on the main thread. If a listener may release the last
/// reference to this object, create it with std::make_shared.
class WebSocketLink : public std::enable_shared_from_this<WebSocketLink> {
public:
    explicit WebSocketLink(std::string url);
    virtual ~WebSocketLink() = default;
    WebSocketLink(const WebSocketLink&) = delete;

    /// Returns SocketState::None if there is no socket.
    engine::SocketState State() const { return m_client ? m_client->State() : engine::SocketState::None; }

    /// Drops the current connection and starts to open a new one. Returns false if the device is offline.
    virtual bool Connect();
    /// Calls Connect() unless a connection is open or being opened. Returns false if the device is offline.
    bool Reconnection();
    /// Sends a message, and opens a connection first if there is none. If it can't be opened, drops the
    /// message.
    void SendRequest(std::string text);
    /// Closes an open connection, after all messages have been sent. If the socket isn't open, only logs
    /// that.
    void Close();
    /// Drops an open connection at once, without a close message. If the socket isn't open, only logs that.
    void Abort();

protected:
    /// Called once a frame. Completes the opening of the connection, and then handles the messages that
    /// arrive.
    virtual void Update();
    /// Handles a whole message. If this function throws, the connection is dropped.
    virtual void ParseResult(const std::string& /*message*/) {}
    /// Called when the connection can't be opened, or was lost.
    virtual void OnConnectionFailed(const std::string& error);

private:
    static bool IsNetworkReachability();
    void Receive();
    bool HandleMessage();

    const std::string m_uri;
    /// Owner of the callback that calls Update(). The callback is removed when this object is destroyed.
    const std::shared_ptr<char> m_callbackOwner = std::make_shared<char>();
    std::unique_ptr<engine::WebSocket> m_client;
    /// Set while the connection is being opened, otherwise null.
    std::shared_ptr<engine::SocketStep> m_opening;
    /// Messages to send as soon as the connection is open.
    std::vector<std::string> m_unsentMessages;
    /// The next part of a message, for which this object waits. Null if none was requested yet.
    std::shared_ptr<engine::SocketPart> m_awaitedPart;
    /// The part of the current message that has already arrived.
    std::string m_result;
};

}  // namespace LOM::Moxel
