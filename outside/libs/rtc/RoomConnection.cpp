#include "outside/libs/rtc/RoomConnection.h"

#include <chrono>

#include "outside/libs/frame/Frame.h"
#include "outside/libs/frame/WebSocketClient.h"

using namespace std::chrono_literals;

namespace {
/// Time limit for connecting and entering the room. Looking up the server's name alone takes 5 seconds if the
/// first name server doesn't answer.
constexpr auto AnswerLimit = 10s;
/// Time before each attempt to reconnect.
constexpr auto ReconnectPause = 500ms;
}  // namespace

RoomConnection::RoomConnection(std::string greeting, std::function<void(std::string&)> onMessage)
    : m_greeting(std::move(greeting)), m_onMessage(std::move(onMessage)), m_thread([this] { Run(); }) {}

RoomConnection::~RoomConnection() {
    {
        std::lock_guard lock(m_mutex);
        m_isEnding = true;
        if (m_socket) m_socket->Close();
    }
    m_changed.notify_all();
    m_thread.join();
}

void RoomConnection::Send(std::string_view message, bool isVoicePacket) {
    std::shared_ptr<WebSocketClient> socket;
    {
        std::lock_guard lock(m_mutex);
        if (m_isInRoom) socket = m_socket;
    }
    if (!socket) return;

    // Drop a voice packet while earlier ones are still being sent: it would arrive too late and delay the
    // next ones.
    const bool isTooLate = isVoicePacket && socket->HasUnsent();
    if (!isTooLate) socket->Send(message, /*binary=*/isVoicePacket);
}

void RoomConnection::Run() {
    std::unique_lock lock(m_mutex);
    while (!m_isEnding) {
        const auto socket = std::make_shared<WebSocketClient>();
        m_socket = socket;
        lock.unlock();
        const bool mayReconnect = EnterAndReceive(*socket);
        lock.lock();
        m_isInRoom = false;
        if (!mayReconnect) return;
        m_changed.wait_for(lock, ReconnectPause, [this] { return m_isEnding; });
    }
}

/// Enters the room and receives messages until the connection ends. Returns false if the server has refused
/// to let the player in: connecting again would be useless then.
bool RoomConnection::EnterAndReceive(WebSocketClient& socket) {
    const auto limit = std::chrono::steady_clock::now() + AnswerLimit;
    std::string message;
    constexpr bool Reconnect = true, GiveUp = false;
    if (!socket.Connect(qelb::Option("business_domain") + "/rooms", limit)) return Reconnect;
    if (!socket.Send(m_greeting) || !socket.Receive(message, limit)) return Reconnect;

    const bool hasJoined = message.find("\"joined\"") != std::string::npos;
    if (!hasJoined) {
        constexpr int Info = 1;
        qelb::Log(Info, "the server doesn't let the player into a voice room");
        return GiveUp;
    }
    {
        std::lock_guard lock(m_mutex);
        m_isInRoom = true;
    }

    // The first message can also describe sounds, so it's passed on like all others.
    do {
        m_onMessage(message);
    } while (socket.Receive(message));
    return Reconnect;
}
