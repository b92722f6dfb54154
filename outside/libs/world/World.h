#pragma once

#include <atomic>
#include <condition_variable>
#include <map>
#include <memory>
#include <mutex>
#include <nlohmann/json.hpp>
#include <optional>
#include <string>
#include <thread>

#include "outside/libs/include/qelb_world.h"

class Line;

/// The session with the local server's world.
///
/// Requests go out as JSON, {"id":7,"call":"world_get_space_list","args":[4096]}. What comes back is a line
/// of JSON and behind it the message's bytes, when there are any:
///
///     {"id":7,"status":0,"data":true}                      the answer to that request
///     {"event":"world","type":16,"error":0,"detail":0,"data":true}
///
/// Everything but Ask's sending happens on the pumping thread; a thread of its own connects and receives.
class World {
public:
    static World& Get();

    struct Listener {
        void* callback = nullptr;
        void* host = nullptr;
    };
    /// By kind: "world", "friend", "message", "phone".
    std::map<std::string, Listener> listeners;

    /// Connects first. What becomes of it arrives as events.
    void Login(nlohmann::json arguments);
    void Ask(const char* call, nlohmann::json arguments, result_cb callback, void* host);
    /// Without an answer.
    void Tell(const char* call, nlohmann::json arguments);
    /// Blocks for the answer, which has to come from the server at once. None when it doesn't.
    std::optional<std::string> AskNow(const char* call, nlohmann::json arguments);
    /// Ends the connection without an event; open requests fail.
    void Disconnect();
    /// The same, and waits for the line's thread.
    void End();

    std::atomic<int> reconnectSeconds{30};
    uint64_t ServerTime() const;
    uint32_t Latency() const { return m_latency; }

    // --- For the door

    void Deliver(const std::string& kind, int type, int error, int detail,
                 const std::optional<std::string>& data);
    struct Prepared {
        int status;
        std::optional<std::string> data;
    };
    std::multimap<std::string, Prepared> prepared;
    size_t OpenRequests() const { return m_open.size(); }

private:
    struct Request {
        result_cb callback;
        void* host;
        std::chrono::steady_clock::time_point sent;
    };
    struct Blocking {
        std::optional<std::string> data;
        bool answered = false;
    };

    void Run(std::shared_ptr<Line> line, nlohmann::json login);
    void Read(Line& line);
    void Receive(const std::string& message);
    void Answer(uint64_t id, int status, const std::optional<std::string>& data);
    bool Reconnect(std::shared_ptr<Line>& line);
    void Lost();
    bool Send(const nlohmann::json& message);
    void PostEvent(int type, int error = 0, int detail = 0, std::optional<std::string> data = std::nullopt);

    mutable std::mutex m_mutex;
    std::condition_variable m_news;
    std::shared_ptr<Line> m_line;
    std::thread m_thread;
    std::atomic<bool> m_connected{false}, m_timeKnown{false};
    std::string m_resume;
    std::map<uint64_t, Blocking> m_blocking;
    std::map<uint64_t, Request> m_open;
    uint64_t m_lastId = 0;
    std::atomic<int64_t> m_timeDifference{0};
    std::atomic<uint32_t> m_latency{0};
};
