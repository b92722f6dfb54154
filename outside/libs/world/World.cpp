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

constexpr int ConnectError = 3;
constexpr int LoginFailed = 7, Reconnecting = 10, Reconnected = 11, Disconnected = 12;
constexpr int QueueConnectFailed = 20001, QueueDisconnected = 20002, ReconnectFailed = 30003;

/// How long the server may take to accept a connection or a login, or to let the client continue after its
/// connection has broken.
constexpr auto AnswerLimit = 10s;
constexpr auto ReturnPause = 250ms;

/// Returns the message as text. Strings from the client may contain any bytes, so invalid UTF-8 is replaced.
std::string ToText(const json& message) {
    return message.dump(-1, ' ', false, json::error_handler_t::replace);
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
    static World& world = *new World;
    return world;
}

uint64_t World::ServerTime() const { return m_timeKnown ? UtcMilliseconds() + m_timeDifference : 0; }

// --- On the thread that calls frame_update()

void World::Login(json arguments) {
    End();
    arguments.push_back(qelb::Option("device_name"));
    uint64_t visit;
    {
        std::lock_guard lock(m_mutex);
        visit = ++m_visit;
    }
    m_thread = std::thread(
        [this, visit, login = ToText({{"id", 0}, {"call", "world_login"}, {"args", std::move(arguments)}})] {
            Run(visit, login);
        });
}

void World::SendRequest(const char* call, json arguments, result_cb callback, void* host,
                        const std::optional<std::string>& recording) {
    const uint64_t id = ++m_lastId;
    Request& request = m_open[id] = {callback, host, std::chrono::steady_clock::now(), nullptr};
    if (const auto found = preparedResponses.find(call); found != preparedResponses.end()) {
        qelb::Post(
            [this, id, response = found->second] { CompleteRequest(id, response.status, response.data); });
        preparedResponses.erase(found);
        return;
    }
    request.socket = Send({{"id", id}, {"call", call}, {"args", std::move(arguments)}}, recording).get();
    if (!request.socket) qelb::Post([this, id] { CompleteRequest(id, ConnectError, std::nullopt); });
}

void World::SendCommand(const char* call, json arguments) {
    Send({{"id", 0}, {"call", call}, {"args", std::move(arguments)}});
}

std::optional<std::string> World::RequestAndWait(const char* call, json arguments) {
    const uint64_t id = ++m_lastId;
    {
        std::lock_guard lock(m_mutex);
        m_blocking[id];
    }
    const bool sent = Send({{"id", id}, {"call", call}, {"args", std::move(arguments)}}) != nullptr;
    std::unique_lock lock(m_mutex);
    if (sent) m_news.wait_for(lock, 2s, [&] { return m_blocking[id].answered || !m_acceptsRequests; });
    std::optional<std::string> data = std::move(m_blocking[id].data);
    m_blocking.erase(id);
    return data;
}

std::shared_ptr<WebSocketClient> World::Send(const json& message,
                                             const std::optional<std::string>& recording) {
    std::string request = ToText(message);
    // Don't send a request that is too long, or the server would end the connection.
    if (request.size() > outside::limits::Request) return nullptr;
    if (recording) request += "\n" + *recording;
    if (request.size() > outside::limits::Message) return nullptr;
    std::shared_ptr<WebSocketClient> socket;
    {
        std::lock_guard lock(m_mutex);
        if (m_acceptsRequests) socket = m_socket.lock();
    }
    return socket && socket->Send(request, recording.has_value()) ? socket : nullptr;
}

void World::Disconnect() {
    std::shared_ptr<WebSocketClient> socket;
    {
        std::lock_guard lock(m_mutex);
        ++m_visit;
        socket = m_socket.lock();
        m_acceptsRequests = false;
    }
    m_news.notify_all();
    if (socket) socket->Close();
    FailRequests();
}

void World::End() {
    Disconnect();
    if (m_thread.joinable()) m_thread.join();
}

void World::FailRequests(const WebSocketClient* socket) {
    for (const auto& [id, request] : m_open) {
        if (!socket || request.socket == socket)
            qelb::Post([this, id = id] { CompleteRequest(id, ConnectError, std::nullopt); });
    }
}

void World::CompleteRequest(uint64_t id, int status, const std::optional<std::string>& data) {
    const auto found = m_open.find(id);
    if (found == m_open.end()) return;
    const Request request = found->second;
    m_open.erase(found);
    const auto length = static_cast<int32_t>(data ? data->size() : 0);
    if (request.callback) request.callback(status, qelb::NewBuffer(data), length, request.host);
}

void World::DeliverEvent(const std::string& kind, int type, int error, int detail,
                         const std::optional<std::string>& data) {
    const auto found = listeners.find(kind);
    if (found == listeners.end() || !found->second.callback) return;
    const Listener listener = found->second;
    const auto length = static_cast<int32_t>(data ? data->size() : 0);
    if (kind == "world") {
        reinterpret_cast<world_event_cb>(listener.callback)(type, error, detail, qelb::NewBuffer(data),
                                                            length, listener.host);
    } else {
        reinterpret_cast<event_cb>(listener.callback)(type, qelb::NewBuffer(data), length, listener.host);
    }
}

// --- On the visit's thread

void World::Run(uint64_t visit, const std::string& login) {
    Time limit = std::chrono::steady_clock::now() + AnswerLimit;
    std::shared_ptr<WebSocketClient> socket = Connect(visit, limit);
    if (!socket || !socket->Send(login)) return PostEvent(visit, LoginFailed, QueueConnectFailed);
    std::string resume, message;
    bool refused = false;
    AllowRequests(visit);
    while (socket) {
        while (!refused && socket->Receive(message, limit)) {
            // The server has answered. From now on, wait without a limit, since the login queue may be long.
            limit = WebSocketClient::Never;
            const json head = DispatchMessage(visit, std::move(message));
            if (!resume.empty()) continue;
            resume = Text(head, "resume");
            refused = Text(head, "event") == "world" && Number(head, "type") == LoginFailed;
        }
        StopRequests(visit, std::move(socket));
        if (!resume.empty())
            socket = Reconnect(visit, resume);
        else if (!refused)
            PostEvent(visit, LoginFailed, QueueDisconnected);
    }
}

std::shared_ptr<WebSocketClient> World::Connect(uint64_t visit, Time limit) {
    const auto socket = std::make_shared<WebSocketClient>();
    {
        std::lock_guard lock(m_mutex);
        if (visit != m_visit) return nullptr;
        m_socket = socket;
    }
    return socket->Connect(qelb::Option("business_domain") + "/world", limit) ? socket : nullptr;
}

std::shared_ptr<WebSocketClient> World::Reconnect(uint64_t visit, const std::string& resume) {
    PostEvent(visit, Reconnecting);
    const Time end = std::chrono::steady_clock::now() + std::chrono::seconds(reconnectSeconds);
    const std::string wish = ToText({{"id", 1}, {"call", "world_resume"}, {"args", json::array({resume})}});
    const auto isOver = [&] {
        std::unique_lock lock(m_mutex);
        return m_news.wait_for(lock, ReturnPause, [&] { return visit != m_visit; });
    };
    while (!isOver() && std::chrono::steady_clock::now() < end) {
        const Time limit = std::min(end, std::chrono::steady_clock::now() + AnswerLimit);
        const std::shared_ptr<WebSocketClient> socket = Connect(visit, limit);
        std::string answer;
        if (!socket || !socket->Send(wish) || !socket->Receive(answer, limit)) continue;
        const json head = json::parse(answer.substr(0, answer.find('\n')), nullptr, false);
        // The server refuses to continue the visit, so don't try again.
        if (!head.is_object() || Number(head, "status") != 0) break;
        AllowRequests(visit);
        PostEvent(visit, Reconnected);
        return socket;
    }
    PostEvent(visit, Disconnected, ReconnectFailed);
    return nullptr;
}

void World::AllowRequests(uint64_t visit) {
    std::lock_guard lock(m_mutex);
    m_acceptsRequests = visit == m_visit;
}

void World::StopRequests(uint64_t visit, std::shared_ptr<WebSocketClient> socket) {
    {
        std::lock_guard lock(m_mutex);
        if (visit == m_visit) m_acceptsRequests = false;
    }
    m_news.notify_all();
    qelb::Post([this, socket = std::move(socket)] { FailRequests(socket.get()); });
}

json World::DispatchMessage(uint64_t visit, std::string message) {
    const size_t end = std::min(message.find('\n'), message.size());
    json head = json::parse(message.begin(), message.begin() + static_cast<ptrdiff_t>(end), nullptr, false);
    if (!head.is_object()) return json::object();
    std::optional<std::string> data;
    if (Flag(head, "data")) data = std::move(message.erase(0, end + 1));
    if (const int64_t time = Number(head, "time")) {
        m_timeDifference = static_cast<uint64_t>(time) - UtcMilliseconds();
        m_timeKnown = true;
    }
    const auto number = [&head](const char* name) { return static_cast<int>(Number(head, name)); };
    if (const std::string kind = Text(head, "event"); !kind.empty()) {
        qelb::Post([this, visit, kind, type = number("type"), error = number("error"),
                    detail = number("detail"), data = std::move(data)] {
            if (visit == m_visit) DeliverEvent(kind, type, error, detail, data);
        });
        return head;
    }
    const auto id = static_cast<uint64_t>(Number(head, "id"));
    {
        std::lock_guard lock(m_mutex);
        if (const auto found = m_blocking.find(id); found != m_blocking.end()) {
            found->second = {std::move(data), true};
            m_news.notify_all();
            return head;
        }
    }
    qelb::Post([this, visit, id, status = number("status"), data = std::move(data),
                arrived = std::chrono::steady_clock::now()] {
        if (visit != m_visit) return;
        if (const auto found = m_open.find(id); found != m_open.end()) {
            const auto taken = arrived - found->second.sent;
            m_latency =
                static_cast<uint32_t>(std::chrono::duration_cast<std::chrono::milliseconds>(taken).count());
        }
        CompleteRequest(id, status, data);
    });
    return head;
}

void World::PostEvent(uint64_t visit, int type, int error) {
    qelb::Post([=, this] {
        if (visit != m_visit) return;
        DeliverEvent("world", type, error, 0,
                     type == LoginFailed ? std::optional<std::string>("") : std::nullopt);
    });
}

// --- Functions for tests

extern "C" {

int32_t qelb_open_requests(void) { return static_cast<int32_t>(World::Get().OpenRequestCount()); }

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
