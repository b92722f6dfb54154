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

class WebSocketClient;

/// The session with the local server's world.
///
/// Requests are JSON, such as {"id":7,"call":"world_get_space_list","args":[4096]}. In a voice message, a
/// line break and the recording's bytes follow the JSON. A message from the server begins with a line of
/// JSON, too. If its "data" is true, the bytes of a protobuf message follow:
///
///     {"id":7,"status":0,"data":true}                      the response to the request above
///     {"event":"world","type":16,"error":0,"detail":0,"data":true}
///
/// Each login begins a visit, which has a thread that connects and receives. After the login, the server
/// sends a text "resume". If the connection breaks, the thread opens a new connection and sends this text to
/// continue the visit. Once a visit has ended, the client gets no more events or responses from it.
///
/// Call the public functions on the thread that calls frame_update().
class World {
public:
    static World& Get();

    struct Listener {
        void* callback = nullptr;
        void* host = nullptr;
    };
    /// The event callbacks by kind: "world", "friend", "message" and "phone".
    std::map<std::string, Listener> listeners;

    /// Connects to the server and logs in. Progress and result arrive as events.
    void Login(nlohmann::json arguments);
    /// `recording`: the sound of a voice message. Other requests have none.
    void SendRequest(const char* call, nlohmann::json arguments, result_cb callback, void* host,
                     const std::optional<std::string>& recording = {});
    /// Sends a request that has no response.
    void SendCommand(const char* call, nlohmann::json arguments);
    /// Sends a request and blocks until the response arrives, for two seconds at most. Returns `std::nullopt`
    /// if there is no response, or if it has no data.
    std::optional<std::string> RequestAndWait(const char* call, nlohmann::json arguments);
    /// Ends the connection without an event. Open requests get an error.
    void Disconnect();
    /// Disconnects, and waits until the thread that connects and receives has ended.
    void End();

    std::atomic<int> reconnectSeconds{30};
    uint64_t ServerTime() const;
    uint32_t Latency() const { return m_latency; }

    // --- For tests

    void DeliverEvent(const std::string& kind, int type, int error, int detail,
                      const std::optional<std::string>& data);
    struct PreparedResponse {
        int status;
        std::optional<std::string> data;
    };
    std::multimap<std::string, PreparedResponse> preparedResponses;
    size_t OpenRequestCount() const { return m_openRequests.size(); }

private:
    using Time = std::chrono::steady_clock::time_point;
    struct Request {
        result_cb callback;
        void* host;
        Time sent;
        /// The connection on which the request was sent, or null if there was none.
        const WebSocketClient* socket;
    };
    /// A request of RequestAndWait().
    struct BlockingRequest {
        std::optional<std::string> data;
        bool answered = false;
    };

    void CompleteRequest(uint64_t id, int status, const std::optional<std::string>& data);
    void FailRequestLater(uint64_t id);
    void FailRequests(const WebSocketClient* socket = nullptr);
    std::shared_ptr<WebSocketClient> Send(const nlohmann::json& message,
                                          const std::optional<std::string>& recording = {});

    // --- On the visit's thread

    void Run(uint64_t visit, const std::string& login);
    std::shared_ptr<WebSocketClient> Connect(uint64_t visit, Time limit);
    std::shared_ptr<WebSocketClient> Reconnect(uint64_t visit, const std::string& resume);
    bool PauseBeforeReconnecting(uint64_t visit);
    void AllowRequests(uint64_t visit);
    void StopRequests(uint64_t visit, std::shared_ptr<WebSocketClient> socket);
    nlohmann::json DispatchMessage(uint64_t visit, std::string message);
    void DispatchEvent(uint64_t visit, const std::string& kind, const nlohmann::json& head,
                       std::optional<std::string> data);
    void DispatchResponse(uint64_t visit, const nlohmann::json& head, std::optional<std::string> data);
    void PostEvent(uint64_t visit, int type, int error = 0);

    /// Protects the members that the visit's thread shares with the thread that calls frame_update():
    /// `m_visit`, `m_socket`, `m_acceptsRequests` and `m_blockingRequests`.
    mutable std::mutex m_mutex;
    /// Notified when a blocking request has its response, and when the visit or its connection has ended.
    std::condition_variable m_changed;
    std::thread m_thread;
    /// Number of the current visit. Login() and Disconnect() increase it, on the thread that calls
    /// frame_update().
    uint64_t m_visit = 0;
    /// The current connection, which belongs to the visit's thread.
    std::weak_ptr<WebSocketClient> m_socket;
    bool m_acceptsRequests = false;
    /// The requests that have no response yet, by id. Blocking ones are only in the first map.
    std::map<uint64_t, BlockingRequest> m_blockingRequests;
    std::map<uint64_t, Request> m_openRequests;
    uint64_t m_lastId = 0;
    /// The server's time minus this device's, in milliseconds. It's unsigned, so that it can't overflow even
    /// if the server sends a nonsensical time.
    std::atomic<uint64_t> m_timeDifference{0};
    std::atomic<bool> m_timeKnown{false};
    std::atomic<uint32_t> m_latency{0};
};
