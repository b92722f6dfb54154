#pragma once

#include <condition_variable>
#include <functional>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>
#include <thread>

class WebSocketClient;

/// The connection to a voice room on the local server. Reconnects by itself if it breaks. The messages are
/// described in outside/server/rooms/Rooms.h.
class RoomConnection {
public:
    /// Connects on a thread of its own. Each new connection begins with `greeting`. `onMessage` is called on
    /// that thread for every message from the server.
    RoomConnection(std::string greeting, std::function<void(std::string& message)> onMessage);
    /// Ends the connection. After this, `onMessage` isn't called any more.
    ~RoomConnection();

    /// Sends a message, or drops it if there is no connection. Voice packets are also dropped while an
    /// earlier message is still being sent.
    void Send(std::string_view message, bool isVoicePacket = false);

private:
    void Run();
    bool EnterAndReceive(WebSocketClient& socket);

    const std::string m_greeting;
    const std::function<void(std::string&)> m_onMessage;
    /// Protects `m_isEnding`, `m_isInRoom` and `m_socket`.
    std::mutex m_mutex;
    /// Notified when `m_isEnding` has changed.
    std::condition_variable m_changed;
    /// `m_isEnding`: whether the destructor was called. `m_isInRoom`: whether the server has let the player
    /// in, so that messages can be sent.
    bool m_isEnding = false, m_isInRoom = false;
    std::shared_ptr<WebSocketClient> m_socket;
    std::thread m_thread;
};
