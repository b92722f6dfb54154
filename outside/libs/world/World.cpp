#include "outside/libs/world/World.h"

#include <chrono>

#include "outside/libs/frame/Frame.h"
#include "outside/libs/frame/Line.h"
#include "outside/libs/include/qelb_door.h"
#include "outside/server/Clock.h"
#include "outside/server/Limits.h"

using nlohmann::json;
using outside::UtcMilliseconds;
using namespace std::chrono_literals;

namespace {

constexpr int ConnectError = 3;
constexpr int LoginFailed = 7, Reconnecting = 10, Reconnected = 11, Disconnected = 12;
constexpr int QueueConnectFailed = 20001, QueueDisconnected = 20002, ReconnectFailed = 30003;

/// How long the server may take to accept a line, a login or a return.
constexpr auto AnswerLimit = 10s;
constexpr auto ReturnPause = 250ms;

/// Texts of the host may hold any bytes.
std::string Write(const json& message) {
    return message.dump(-1, ' ', false, json::error_handler_t::replace);
}

// Members of what the server says. One of another kind counts as absent.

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

// --- The pumping thread

void World::Login(json arguments) {
    End();
    arguments.push_back(qelb::Option("device_name"));
    uint64_t visit;
    {
        std::lock_guard lock(m_mutex);
        visit = ++m_visit;
    }
    m_thread = std::thread(
        [this, visit, login = Write({{"id", 0}, {"call", "world_login"}, {"args", std::move(arguments)}})] {
            Run(visit, login);
        });
}

void World::Ask(const char* call, json arguments, result_cb callback, void* host,
                const std::optional<std::string>& recording) {
    const uint64_t id = ++m_lastId;
    Request& request = m_open[id] = {callback, host, std::chrono::steady_clock::now(), nullptr};
    if (const auto found = prepared.find(call); found != prepared.end()) {
        qelb::Post([this, id, answer = found->second] { Answer(id, answer.status, answer.data); });
        prepared.erase(found);
        return;
    }
    request.line = Send({{"id", id}, {"call", call}, {"args", std::move(arguments)}}, recording).get();
    if (!request.line) qelb::Post([this, id] { Answer(id, ConnectError, std::nullopt); });
}

void World::Tell(const char* call, json arguments) {
    Send({{"id", 0}, {"call", call}, {"args", std::move(arguments)}});
}

std::optional<std::string> World::AskNow(const char* call, json arguments) {
    const uint64_t id = ++m_lastId;
    {
        std::lock_guard lock(m_mutex);
        m_blocking[id];
    }
    const bool sent = Send({{"id", id}, {"call", call}, {"args", std::move(arguments)}}) != nullptr;
    std::unique_lock lock(m_mutex);
    if (sent) m_news.wait_for(lock, 2s, [&] { return m_blocking[id].answered || !m_up; });
    std::optional<std::string> data = std::move(m_blocking[id].data);
    m_blocking.erase(id);
    return data;
}

std::shared_ptr<Line> World::Send(const json& message, const std::optional<std::string>& recording) {
    std::string request = Write(message);
    // The server would end the line.
    if (request.size() > outside::limits::Request) return nullptr;
    if (recording) request += "\n" + *recording;
    if (request.size() > outside::limits::Message) return nullptr;
    std::shared_ptr<Line> line;
    {
        std::lock_guard lock(m_mutex);
        if (m_up) line = m_line.lock();
    }
    return line && line->Send(request, recording.has_value()) ? line : nullptr;
}

void World::Disconnect() {
    std::shared_ptr<Line> line;
    {
        std::lock_guard lock(m_mutex);
        ++m_visit;
        line = m_line.lock();
        m_up = false;
    }
    m_news.notify_all();
    if (line) line->Close();
    FailRequests();
}

void World::End() {
    Disconnect();
    if (m_thread.joinable()) m_thread.join();
}

void World::FailRequests(const Line* line) {
    for (const auto& [id, request] : m_open) {
        if (!line || request.line == line)
            qelb::Post([this, id = id] { Answer(id, ConnectError, std::nullopt); });
    }
}

void World::Answer(uint64_t id, int status, const std::optional<std::string>& data) {
    const auto found = m_open.find(id);
    if (found == m_open.end()) return;
    const Request request = found->second;
    m_open.erase(found);
    const auto length = static_cast<int32_t>(data ? data->size() : 0);
    if (request.callback) request.callback(status, qelb::HandOut(data), length, request.host);
}

void World::Deliver(const std::string& kind, int type, int error, int detail,
                    const std::optional<std::string>& data) {
    const auto found = listeners.find(kind);
    if (found == listeners.end() || !found->second.callback) return;
    const Listener listener = found->second;
    const auto length = static_cast<int32_t>(data ? data->size() : 0);
    if (kind == "world") {
        reinterpret_cast<world_event_cb>(listener.callback)(type, error, detail, qelb::HandOut(data), length,
                                                            listener.host);
    } else {
        reinterpret_cast<event_cb>(listener.callback)(type, qelb::HandOut(data), length, listener.host);
    }
}

// --- The visit's own thread

void World::Run(uint64_t visit, const std::string& login) {
    Time limit = std::chrono::steady_clock::now() + AnswerLimit;
    std::shared_ptr<Line> line = Connect(visit, limit);
    if (!line || !line->Send(login)) return PostEvent(visit, LoginFailed, QueueConnectFailed);
    std::string resume, message;
    bool refused = false;
    Open(visit);
    while (line) {
        while (!refused && line->Receive(message, limit)) {
            // The queue may be long.
            limit = Line::Never;
            const json head = Receive(visit, std::move(message));
            if (!resume.empty()) continue;
            resume = Text(head, "resume");
            refused = Text(head, "event") == "world" && Number(head, "type") == LoginFailed;
        }
        Shut(visit, std::move(line));
        if (!resume.empty())
            line = Return(visit, resume);
        else if (!refused)
            PostEvent(visit, LoginFailed, QueueDisconnected);
    }
}

std::shared_ptr<Line> World::Connect(uint64_t visit, Time limit) {
    const auto line = std::make_shared<Line>();
    {
        std::lock_guard lock(m_mutex);
        if (visit != m_visit) return nullptr;
        m_line = line;
    }
    return line->Connect(qelb::Option("business_domain") + "/world", limit) ? line : nullptr;
}

std::shared_ptr<Line> World::Return(uint64_t visit, const std::string& resume) {
    PostEvent(visit, Reconnecting);
    const Time end = std::chrono::steady_clock::now() + std::chrono::seconds(reconnectSeconds);
    const std::string wish = Write({{"id", 1}, {"call", "world_resume"}, {"args", json::array({resume})}});
    const auto isOver = [&] {
        std::unique_lock lock(m_mutex);
        return m_news.wait_for(lock, ReturnPause, [&] { return visit != m_visit; });
    };
    while (!isOver() && std::chrono::steady_clock::now() < end) {
        const Time limit = std::min(end, std::chrono::steady_clock::now() + AnswerLimit);
        const std::shared_ptr<Line> line = Connect(visit, limit);
        std::string answer;
        if (!line || !line->Send(wish) || !line->Receive(answer, limit)) continue;
        const json head = json::parse(answer.substr(0, answer.find('\n')), nullptr, false);
        // Another try wouldn't change its mind.
        if (!head.is_object() || Number(head, "status") != 0) break;
        Open(visit);
        PostEvent(visit, Reconnected);
        return line;
    }
    PostEvent(visit, Disconnected, ReconnectFailed);
    return nullptr;
}

void World::Open(uint64_t visit) {
    std::lock_guard lock(m_mutex);
    m_up = visit == m_visit;
}

void World::Shut(uint64_t visit, std::shared_ptr<Line> line) {
    {
        std::lock_guard lock(m_mutex);
        if (visit == m_visit) m_up = false;
    }
    m_news.notify_all();
    qelb::Post([this, line = std::move(line)] { FailRequests(line.get()); });
}

json World::Receive(uint64_t visit, std::string message) {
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
            if (visit == m_visit) Deliver(kind, type, error, detail, data);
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
        Answer(id, status, data);
    });
    return head;
}

void World::PostEvent(uint64_t visit, int type, int error) {
    qelb::Post([=, this] {
        if (visit != m_visit) return;
        Deliver("world", type, error, 0, type == LoginFailed ? std::optional<std::string>("") : std::nullopt);
    });
}

// --- The door

extern "C" {

int32_t qelb_open_requests(void) { return static_cast<int32_t>(World::Get().OpenRequests()); }

void qelb_push_event(const char* kind, int32_t type, int32_t errorCode, int32_t detailErrorCode,
                     const void* data, int32_t length) {
    std::optional<std::string> bytes;
    if (data) bytes.emplace(static_cast<const char*>(data), static_cast<size_t>(length));
    qelb::Post([=, name = std::string(kind)] {
        World::Get().Deliver(name, type, errorCode, detailErrorCode, bytes);
    });
}

void qelb_answer_next(const char* function, int32_t status, const void* data, int32_t length) {
    World::Prepared answer{status, std::nullopt};
    if (data) answer.data.emplace(static_cast<const char*>(data), static_cast<size_t>(length));
    World::Get().prepared.emplace(function, std::move(answer));
}

}  // extern "C"
