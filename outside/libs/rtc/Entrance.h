#pragma once

#include <condition_variable>
#include <functional>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>
#include <thread>

class Line;

/// The way into one room of the local server, and back into it when the line breaks. What is said on it
/// stands in outside/server/rooms/Rooms.h.
class Entrance {
public:
    /// `greeting` is the first message of each line. `received` gets all that comes, on a thread of its own.
    Entrance(std::string greeting, std::function<void(std::string& message)> received);
    /// Nothing is received any more.
    ~Entrance();

    /// Dropped while no line is up.
    void Send(std::string_view message, bool binary = false);

private:
    void Run();
    /// From the first message to the end of the line. False when nobody will be let in.
    bool Visit(Line& line);

    const std::string m_greeting;
    const std::function<void(std::string&)> m_received;
    std::mutex m_mutex;
    std::condition_variable m_news;
    bool m_over = false, m_inside = false;
    std::shared_ptr<Line> m_line;
    std::thread m_thread;
};
