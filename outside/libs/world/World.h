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
/// Requests go out as JSON, {"id":7,"call":"world_get_space_list","args":[4096]}. A recording's bytes follow
/// behind that line. What comes back is a line of JSON too, and behind it the message's bytes, when there are
/// any:
///
///     {"id":7,"status":0,"data":true}                      the answer to that request
///     {"event":"world","type":16,"error":0,"detail":0,"data":true}
///
/// A login begins a visit, on a thread of its own that connects and receives. The server's welcome brings a
/// text, "resume", with which the visit goes on over a new line when one breaks. Nothing of a visit that was
/// ended reaches the host any more.
///
/// The public half is used on the pumping thread.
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
    void Ask(const char* call, nlohmann::json arguments, result_cb callback, void* host,
             const std::optional<std::string>& recording = {});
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
    using Time = std::chrono::steady_clock::time_point;
    struct Request {
        result_cb callback;
        void* host;
        Time sent;
        /// What it went out on; none when nothing was up.
        const Line* line;
    };
    struct Blocking {
        std::optional<std::string> data;
        bool answered = false;
    };

    void Answer(uint64_t id, int status, const std::optional<std::string>& data);
    /// Open requests fail: those that went out on this line, or all of them.
    void FailRequests(const Line* line = nullptr);
    /// What it went out on, or none.
    std::shared_ptr<Line> Send(const nlohmann::json& message,
                               const std::optional<std::string>& recording = {});

    // --- The visit's own thread

    /// From the login to the end.
    void Run(uint64_t visit, const std::string& login);
    /// A new line to the server. None when it doesn't answer in time, or the visit is over.
    std::shared_ptr<Line> Connect(uint64_t visit, Time limit);
    /// Goes on with a visit whose line broke. None when the server doesn't know it any more, or isn't there
    /// for too long.
    std::shared_ptr<Line> Return(uint64_t visit, const std::string& resume);
    /// Requests go out from here on.
    void Open(uint64_t visit);
    /// No more, and what went out on this line fails.
    void Shut(uint64_t visit, std::shared_ptr<Line> line);
    /// Hands on what a message says, and answers its first line.
    nlohmann::json Receive(uint64_t visit, std::string message);
    void PostEvent(uint64_t visit, int type, int error = 0);

    mutable std::mutex m_mutex;
    std::condition_variable m_news;
    std::thread m_thread;
    /// Only the pumping thread ends visits and begins new ones.
    uint64_t m_visit = 0;
    /// The visit's own thread has it.
    std::weak_ptr<Line> m_line;
    bool m_up = false;
    std::map<uint64_t, Blocking> m_blocking;
    std::map<uint64_t, Request> m_open;
    uint64_t m_lastId = 0;
    /// To this device's clock. They wrap around, whatever the server says its time is.
    std::atomic<uint64_t> m_timeDifference{0};
    std::atomic<bool> m_timeKnown{false};
    std::atomic<uint32_t> m_latency{0};
};
