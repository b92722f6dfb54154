#pragma once

#include <memory>
#include <string>
#include <vector>

#include "engine/net/WebSocket.h"

namespace LOM::Moxel {

/// A line for text messages that is opened again whenever somebody needs it.
///
/// It works once a frame, on the main thread, until it goes. Made with std::make_shared when its listeners
/// may let go of it.
class WebSocketLink : public std::enable_shared_from_this<WebSocketLink> {
public:
    explicit WebSocketLink(std::string url);
    virtual ~WebSocketLink() = default;
    WebSocketLink(const WebSocketLink&) = delete;

    /// None without a socket.
    engine::SocketState State() const { return m_client ? m_client->State() : engine::SocketState::None; }

    /// Begins to open a new line in place of the present one. False without a network.
    virtual bool Connect();
    /// The same, unless a line is there or on its way.
    bool Reconnection();
    /// Waits for a line that is on its way; when that fails, it's lost.
    void SendRequest(std::string text);
    void Close();
    void Abort();

protected:
    /// Once a frame.
    virtual void Step();
    /// A whole message. An error ends the line.
    virtual void ParseResult(const std::string& /*message*/) {}
    /// The line couldn't be had, or has ended by itself.
    virtual void Fail(const std::string& error);

private:
    static bool IsNetworkReachability();
    void Receive();

    const std::string m_uri;
    const std::shared_ptr<char> m_life = std::make_shared<char>();
    std::unique_ptr<engine::WebSocket> m_client;
    /// While the line is on its way.
    std::shared_ptr<engine::SocketStep> m_opening;
    std::vector<std::string> m_waiting;
    std::shared_ptr<engine::SocketPart> m_part;
    /// The message that is coming in.
    std::string m_result;
};

}  // namespace LOM::Moxel
