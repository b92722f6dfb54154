#include "outside/libs/world/World.h"

#include <chrono>

#include "outside/libs/frame/Frame.h"
#include "outside/libs/frame/WebSocketClient.h"
#include "outside/libs/include/qelb_test.h"
#include "outside/server/Clock.h"
#include "outside/server/Limits.h"

using nlohmann::json;
using outside::UtcMilliseconds;
using namespace std::chrono_literals;

namespace {

/// Status of a request that didn't reach the server, or got no response.
constexpr int ConnectError = 3;
/// Types of world events.
constexpr int LoginFailed = 7, Reconnecting = 10, Reconnected = 11, Disconnected = 12;
/// Error codes of these events.
constexpr int QueueConnectFailed = 20001, QueueDisconnected = 20002, ReconnectFailed = 30003;

/// How long the server may take to accept a connection or a login, or to let the client continue after its
/// connection has broken.
constexpr auto AnswerLimit = 10s;
/// How long RequestAndWait() may block the client.
constexpr auto LongestBlock = 2s;
/// Id of requests that the server doesn't respond to.
constexpr int NoResponse = 0;
/// Time before each attempt to reconnect.
constexpr auto ReconnectPause = 250ms;

/// Returns the message as text. Strings from the client may contain any bytes, so invalid UTF-8 is replaced.
std::string ToText(const json& message) {
    constexpr int SingleLine = -1;
    return message.dump(SingleLine, ' ', /*ensure_ascii=*/false, json::error_handler_t::replace);
}

// The next three functions read a field of a server's message. If it's missing or has another type, they
// return 0, an empty string or false.

int64_t Number(const json& head, const char* name) {
    const auto found = head.find(name);
    return found != head.end() && found->is_number_integer() ? found->get<int64_t>() : 0;
}
std::string Text(const json& head, const char* name) {
    const auto found = head.find(name);
    return found != head.end() && found->is_string() ? found->get<std::string>() : "";
}
bool Flag(const json& head, const char* name) {
    const auto found = head.find(name);
    return found != head.end() && found->is_boolean() && found->get<bool>();
}

}  // namespace

World& World::Get() {
    // Never destroyed, because the visit's thread may still use it while the process exits.
    static World& world = *new World;
    return world;
}

uint64_t World::ServerTime() const { return m_timeKnown ? UtcMilliseconds() + m_timeDifference : 0; }

// --- On the thread that calls frame_update()

void World::Login(json arguments) {
    // A new login ends the previous visit.
    End();
    arguments.push_back(qelb::Option("device_name"));
    uint64_t visit;
    {
        std::lock_guard lock(m_mutex);
        visit = ++m_visit;
    }
    // The response to a login consists of events, so it has no id.
    const std::string login =
        ToText({{"id", NoResponse}, {"call", "world_login"}, {"args", std::move(arguments)}});
    m_thread = std::thread([this, visit, login] { Run(visit, login); });
}

// `callback` gets the response, or an error, in a later frame_update(). `recording`: the sound of a voice
// message, if the request sends one.
void World::SendRequest(const char* call, json arguments, result_cb callback, void* host,
                        const std::optional<std::string>& recording) {
    const uint64_t id = ++m_lastId;
    Request& request = m_openRequests[id];
    request = {
        .callback = callback, .host = host, .sent = std::chrono::steady_clock::now(), .socket = nullptr};

    // If a test has set the response, use it instead of asking the server.
    const auto prepared = preparedResponses.find(call);
    if (prepared != preparedResponses.end()) {
        qelb::Post(
            [this, id, response = prepared->second] { CompleteRequest(id, response.status, response.data); });
        preparedResponses.erase(prepared);
        return;
    }

    const auto socket = Send({{"id", id}, {"call", call}, {"args", std::move(arguments)}}, recording);
    // When this connection ends, the request fails.
    request.socket = socket.get();
    if (!socket) FailRequestLater(id);
}

void World::SendCommand(const char* call, json arguments) {
    Send({{"id", NoResponse}, {"call", call}, {"args", std::move(arguments)}});
}

std::optional<std::string> World::RequestAndWait(const char* call, json arguments) {
    const uint64_t id = ++m_lastId;
    // Add the request before it's sent, so that the visit's thread knows it when the response arrives.
    {
        std::lock_guard lock(m_mutex);
        m_blockingRequests.try_emplace(id);
    }
    const bool isSent = Send({{"id", id}, {"call", call}, {"args", std::move(arguments)}}) != nullptr;

    std::unique_lock lock(m_mutex);
    BlockingRequest& request = m_blockingRequests[id];
    if (isSent) {
        const auto isAnsweredOrLost = [&] { return request.answered || !m_acceptsRequests; };
        m_changed.wait_for(lock, LongestBlock, isAnsweredOrLost);
    }
    // Without a response, this is `std::nullopt`.
    std::optional<std::string> data = std::move(request.data);
    m_blockingRequests.erase(id);
    return data;
}

/// Sends a message. Returns the connection that was used, or null if the message wasn't sent. `recording`:
/// the sound of a voice message, if the request sends one.
std::shared_ptr<WebSocketClient> World::Send(const json& message,
                                             const std::optional<std::string>& recording) {
    std::string request = ToText(message);
    // Don't send a request that is too long, or the server would end the connection. There is one limit for
    // the JSON, and one for the whole message.
    if (request.size() > outside::limits::Request) return nullptr;
    if (recording) request += "\n" + *recording;
    if (request.size() > outside::limits::Message) return nullptr;

    std::shared_ptr<WebSocketClient> socket;
    {
        std::lock_guard lock(m_mutex);
        if (m_acceptsRequests) socket = m_socket.lock();
    }
    const bool isBinary = recording.has_value();
    const bool isSent = socket && socket->Send(request, isBinary);
    return isSent ? socket : nullptr;
}

void World::Disconnect() {
    std::shared_ptr<WebSocketClient> socket;
    {
        std::lock_guard lock(m_mutex);
        // End the visit: events and responses that still arrive from it are dropped.
        ++m_visit;
        socket = m_socket.lock();
        m_acceptsRequests = false;
    }
    m_changed.notify_all();
    if (socket) socket->Close();
    FailRequests();
}

void World::End() {
    // This ends the visit, and with it the thread.
    Disconnect();
    if (m_thread.joinable()) m_thread.join();
}

/// Fails the open requests that were sent on `socket`, or all open requests if `socket` is null.
void World::FailRequests(const WebSocketClient* socket) {
    for (const auto& [id, request] : m_openRequests) {
        const bool isAffected = !socket || request.socket == socket;
        if (isAffected) FailRequestLater(id);
    }
}

/// Completes a request with an error in the next frame_update().
void World::FailRequestLater(uint64_t id) {
    qelb::Post([this, id] { CompleteRequest(id, ConnectError, std::nullopt); });
}

void World::CompleteRequest(uint64_t id, int status, const std::optional<std::string>& data) {
    // The request may have been completed already, for example with an error because its connection has
    // ended.
    const auto found = m_openRequests.find(id);
    if (found == m_openRequests.end()) return;
    const Request request = found->second;
    m_openRequests.erase(found);

    const auto length = static_cast<int32_t>(data ? data->size() : 0);
    if (request.callback) request.callback(status, qelb::NewBuffer(data), length, request.host);
}

void World::DeliverEvent(const std::string& kind, int type, int error, int detail,
                         const std::optional<std::string>& data) {
    const auto found = listeners.find(kind);
    if (found == listeners.end() || !found->second.callback) return;
    const Listener listener = found->second;

    // The callback for world events also gets error codes. All other kinds have the same type of callback.
    const auto length = static_cast<int32_t>(data ? data->size() : 0);
    if (kind == "world") {
        reinterpret_cast<world_event_cb>(listener.callback)(type, error, detail, qelb::NewBuffer(data),
                                                            length, listener.host);
    } else {
        reinterpret_cast<event_cb>(listener.callback)(type, qelb::NewBuffer(data), length, listener.host);
    }
}

// --- On the visit's thread

/// Runs a whole visit: from the login until the connection has ended for good.
void World::Run(uint64_t visit, const std::string& login) {
    Time limit = std::chrono::steady_clock::now() + AnswerLimit;
    std::shared_ptr<WebSocketClient> socket = Connect(visit, limit);
    if (!socket || !socket->Send(login)) {
        PostEvent(visit, LoginFailed, QueueConnectFailed);
        return;
    }
    AllowRequests(visit);

    // The server sends `resume` when the login has succeeded. With this text, a new connection can continue
    // the visit.
    std::string resume;
    bool isRefused = false;
    while (socket) {
        std::string message;
        while (!isRefused && socket->Receive(message, limit)) {
            // The server has answered. From now on, wait without a limit, since the login queue may be long.
            limit = WebSocketClient::Never;
            const json head = DispatchMessage(visit, std::move(message));

            // Until the login has succeeded or failed, each message may contain its result.
            const bool isLoggedIn = !resume.empty();
            if (isLoggedIn) continue;
            resume = Text(head, "resume");
            isRefused = Text(head, "event") == "world" && Number(head, "type") == LoginFailed;
        }

        // The connection has ended, or the server has refused the login.
        StopRequests(visit, std::move(socket));
        const bool wasLoggedIn = !resume.empty();
        if (!wasLoggedIn) {
            // After a refusal, the client already has the server's own event.
            if (!isRefused) PostEvent(visit, LoginFailed, QueueDisconnected);
            return;
        }
        socket = Reconnect(visit, resume);
    }
}

/// Opens a new connection to the server. Returns null if the server doesn't answer in time, or if the visit
/// is over.
std::shared_ptr<WebSocketClient> World::Connect(uint64_t visit, Time limit) {
    const auto socket = std::make_shared<WebSocketClient>();
    // Store the connection before it's open, so that Disconnect() can end the attempt.
    {
        std::lock_guard lock(m_mutex);
        const bool isOver = visit != m_visit;
        if (isOver) return nullptr;
        m_socket = socket;
    }
    const std::string serverAddress = qelb::Option("business_domain");
    const bool isConnected = socket->Connect(serverAddress + "/world", limit);
    return isConnected ? socket : nullptr;
}

/// Continues a visit after its connection has broken. Returns null if the server doesn't know the visit any
/// more, or can't be reached within `reconnectSeconds`. `resume`: the text from the server that identifies
/// the visit.
std::shared_ptr<WebSocketClient> World::Reconnect(uint64_t visit, const std::string& resume) {
    PostEvent(visit, Reconnecting);
    const Time end = std::chrono::steady_clock::now() + std::chrono::seconds(reconnectSeconds);
    // Any id other than `NoResponse` will do: no other request is sent before the response has arrived.
    const std::string request =
        ToText({{"id", 1}, {"call", "world_resume"}, {"args", json::array({resume})}});

    while (PauseBeforeReconnecting(visit) && std::chrono::steady_clock::now() < end) {
        const Time limit = std::min(end, std::chrono::steady_clock::now() + AnswerLimit);
        const std::shared_ptr<WebSocketClient> socket = Connect(visit, limit);
        std::string response;
        const bool hasResponse = socket && socket->Send(request) && socket->Receive(response, limit);
        if (!hasResponse) continue;

        const json head =
            json::parse(response.substr(0, response.find('\n')), nullptr, /*allow_exceptions=*/false);
        const bool isAccepted = head.is_object() && Number(head, "status") == 0;
        // The server refuses to continue the visit, so don't try again.
        if (!isAccepted) break;

        AllowRequests(visit);
        PostEvent(visit, Reconnected);
        return socket;
    }
    PostEvent(visit, Disconnected, ReconnectFailed);
    return nullptr;
}

/// Waits for a moment before the next attempt to reconnect. Returns false at once if the visit is over.
bool World::PauseBeforeReconnecting(uint64_t visit) {
    std::unique_lock lock(m_mutex);
    // Disconnect() changes `m_visit` and ends the pause.
    const bool isOver = m_changed.wait_for(lock, ReconnectPause, [&] { return visit != m_visit; });
    return !isOver;
}

/// Lets the client send requests from now on, unless the visit is over.
void World::AllowRequests(uint64_t visit) {
    std::lock_guard lock(m_mutex);
    const bool isOver = visit != m_visit;
    m_acceptsRequests = !isOver;
}

/// Stops the client from sending more requests, and fails the open ones that were sent on `socket`.
void World::StopRequests(uint64_t visit, std::shared_ptr<WebSocketClient> socket) {
    {
        std::lock_guard lock(m_mutex);
        if (visit == m_visit) m_acceptsRequests = false;
    }
    // Wake up RequestAndWait(): its response won't arrive any more.
    m_changed.notify_all();
    // FailRequests() compares pointers. Keep the connection until then, or a new one could be created at the
    // same address in memory, and its requests would fail, too.
    qelb::Post([this, socket = std::move(socket)] { FailRequests(socket.get()); });
}

/// Passes the event or response in `message` on to the client. Returns the message's first line, parsed.
json World::DispatchMessage(uint64_t visit, std::string message) {
    const size_t lineLength = std::min(message.find('\n'), message.size());
    json head = json::parse(std::string_view(message).substr(0, lineLength), nullptr,
                            /*allow_exceptions=*/false);
    if (!head.is_object()) return json::object();

    // The bytes of a protobuf message follow the line of JSON.
    std::optional<std::string> data;
    if (Flag(head, "data")) {
        message.erase(0, lineLength + 1);
        data = std::move(message);
    }

    // Store how far this device's clock is off, for ServerTime().
    if (const int64_t time = Number(head, "time")) {
        m_timeDifference = static_cast<uint64_t>(time) - UtcMilliseconds();
        m_timeKnown = true;
    }

    const std::string eventKind = Text(head, "event");
    if (eventKind.empty())
        DispatchResponse(visit, head, std::move(data));
    else
        DispatchEvent(visit, eventKind, head, std::move(data));
    return head;
}

void World::DispatchEvent(uint64_t visit, const std::string& kind, const json& head,
                          std::optional<std::string> data) {
    const auto number = [&head](const char* name) { return static_cast<int>(Number(head, name)); };
    qelb::Post([this, visit, kind, type = number("type"), error = number("error"), detail = number("detail"),
                data = std::move(data)] {
        // The client may have ended the visit in the meantime.
        if (visit == m_visit) DeliverEvent(kind, type, error, detail, data);
    });
}

void World::DispatchResponse(uint64_t visit, const json& head, std::optional<std::string> data) {
    const auto id = static_cast<uint64_t>(Number(head, "id"));

    // If RequestAndWait() is waiting for this response, it takes the data itself.
    {
        std::lock_guard lock(m_mutex);
        const auto blocking = m_blockingRequests.find(id);
        if (blocking != m_blockingRequests.end()) {
            blocking->second = {.data = std::move(data), .answered = true};
            m_changed.notify_all();
            return;
        }
    }

    qelb::Post([this, visit, id, status = static_cast<int>(Number(head, "status")), data = std::move(data),
                arrived = std::chrono::steady_clock::now()] {
        // The client may have ended the visit in the meantime.
        if (visit != m_visit) return;

        const auto found = m_openRequests.find(id);
        if (found != m_openRequests.end()) {
            const auto taken = arrived - found->second.sent;
            m_latency =
                static_cast<uint32_t>(std::chrono::duration_cast<std::chrono::milliseconds>(taken).count());
        }
        CompleteRequest(id, status, data);
    });
}

void World::PostEvent(uint64_t visit, int type, int error) {
    qelb::Post([=, this] {
        // The client may have ended the visit in the meantime.
        if (visit != m_visit) return;
        // The client reads a text from the event for a failed login, so pass an empty one.
        std::optional<std::string> data;
        if (type == LoginFailed) data = "";
        constexpr int NoDetail = 0;
        DeliverEvent("world", type, error, NoDetail, data);
    });
}

// --- Functions for tests

extern "C" {

int32_t qelb_open_requests(void) { return static_cast<int32_t>(World::Get().OpenRequestCount()); }

// Sends the client an event, as if it came from the server.
void qelb_push_event(const char* kind, int32_t type, int32_t errorCode, int32_t detailErrorCode,
                     const void* data, int32_t length) {
    std::optional<std::string> bytes;
    if (data) bytes.emplace(static_cast<const char*>(data), static_cast<size_t>(length));
    qelb::Post([=, name = std::string(kind)] {
        World::Get().DeliverEvent(name, type, errorCode, detailErrorCode, bytes);
    });
}

void qelb_answer_next(const char* function, int32_t status, const void* data, int32_t length) {
    World::PreparedResponse response{status, std::nullopt};
    if (data) response.data.emplace(static_cast<const char*>(data), static_cast<size_t>(length));
    World::Get().preparedResponses.emplace(function, std::move(response));
}

}  // extern "C"
