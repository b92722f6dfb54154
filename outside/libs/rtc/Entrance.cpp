#include "outside/libs/rtc/Entrance.h"

#include <chrono>

#include "outside/libs/frame/Frame.h"
#include "outside/libs/frame/Line.h"

using namespace std::chrono_literals;

namespace {
/// How long the server may take to accept a line and to let somebody in. Finding it by its name takes 5 s
/// where the first name server is away.
constexpr auto AnswerLimit = 10s;
constexpr auto ReturnPause = 500ms;
}  // namespace

Entrance::Entrance(std::string greeting, std::function<void(std::string&)> received)
    : m_greeting(std::move(greeting)), m_received(std::move(received)), m_thread([this] { Run(); }) {}

Entrance::~Entrance() {
    {
        std::lock_guard lock(m_mutex);
        m_over = true;
        if (m_line) m_line->Close();
    }
    m_news.notify_all();
    m_thread.join();
}

void Entrance::Send(std::string_view message, bool binary) {
    std::shared_ptr<Line> line;
    {
        std::lock_guard lock(m_mutex);
        if (m_inside) line = m_line;
    }
    // A voice that comes late is of no use, and would keep the next ones waiting.
    if (line && !(binary && line->IsBehind())) line->Send(message, binary);
}

void Entrance::Run() {
    std::unique_lock lock(m_mutex);
    while (!m_over) {
        const auto line = m_line = std::make_shared<Line>();
        lock.unlock();
        const bool again = Visit(*line);
        lock.lock();
        m_inside = false;
        if (!again) return;
        m_news.wait_for(lock, ReturnPause, [this] { return m_over; });
    }
}

bool Entrance::Visit(Line& line) {
    const auto limit = std::chrono::steady_clock::now() + AnswerLimit;
    std::string message;
    if (!line.Connect(qelb::Option("business_domain") + "/rooms", limit) || !line.Send(m_greeting) ||
        !line.Receive(message, limit))
        return true;
    if (message.find("\"joined\"") == std::string::npos) {
        qelb::Log(1, "a room of the server doesn't let this role in");
        return false;
    }
    {
        std::lock_guard lock(m_mutex);
        m_inside = true;
    }
    do m_received(message);
    while (line.Receive(message));
    return true;
}
