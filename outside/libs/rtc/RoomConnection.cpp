#include "outside/libs/rtc/RoomConnection.h"

#include <chrono>

#include "outside/libs/frame/Frame.h"
#include "outside/libs/frame/WebSocketClient.h"

using namespace std::chrono_literals;

namespace {
/// Time limit for connecting and entering the room. Looking up the server's name alone takes 5 seconds if the
/// first name server doesn't answer.
constexpr auto AnswerLimit = 10s;
constexpr auto ReturnPause = 500ms;
}  // namespace

RoomConnection::RoomConnection(std::string greeting, std::function<void(std::string&)> received)
    : m_greeting(std::move(greeting)), m_received(std::move(received)), m_thread([this] { Run(); }) {}

RoomConnection::~RoomConnection() {
    {
        std::lock_guard lock(m_mutex);
        m_over = true;
        if (m_socket) m_socket->Close();
    }
    m_news.notify_all();
    m_thread.join();
}

void RoomConnection::Send(std::string_view message, bool binary) {
    std::shared_ptr<WebSocketClient> socket;
    {
        std::lock_guard lock(m_mutex);
        if (m_inside) socket = m_socket;
    }
    // Drop a voice packet while earlier ones are still being sent: it would arrive too late and delay the
    // next ones.
    if (socket && !(binary && socket->HasUnsent())) socket->Send(message, binary);
}

void RoomConnection::Run() {
    std::unique_lock lock(m_mutex);
    while (!m_over) {
        const auto socket = m_socket = std::make_shared<WebSocketClient>();
        lock.unlock();
        const bool again = EnterAndReceive(*socket);
        lock.lock();
        m_inside = false;
        if (!again) return;
        m_news.wait_for(lock, ReturnPause, [this] { return m_over; });
    }
}

bool RoomConnection::EnterAndReceive(WebSocketClient& socket) {
    const auto limit = std::chrono::steady_clock::now() + AnswerLimit;
    std::string message;
    if (!socket.Connect(qelb::Option("business_domain") + "/rooms", limit) || !socket.Send(m_greeting) ||
        !socket.Receive(message, limit))
        return true;
    if (message.find("\"joined\"") == std::string::npos) {
        qelb::Log(1, "the server doesn't let the player into a voice room");
        return false;
    }
    {
        std::lock_guard lock(m_mutex);
        m_inside = true;
    }
    do m_received(message);
    while (socket.Receive(message));
    return true;
}
