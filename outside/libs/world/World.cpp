#include "outside/libs/world/World.h"

#include <chrono>

#include "outside/libs/frame/Frame.h"
#include "outside/libs/include/qelb_door.h"
#include "outside/libs/world/Line.h"

using nlohmann::json;
using namespace std::chrono_literals;

namespace {

constexpr int ConnectError = 3;
constexpr int LoginFailed = 7, Reconnecting = 10, Reconnected = 11, Disconnected = 12;
constexpr int QueueConnectFailed = 20001, ReconnectFailed = 30003;

int64_t Now() {
    return std::chrono::duration_cast<std::chrono::milliseconds>(
               std::chrono::system_clock::now().time_since_epoch())
        .count();
}

}  // namespace

World& World::Get() {
    static World& world = *new World;
    return world;
}

uint64_t World::ServerTime() const {
    return m_timeKnown ? static_cast<uint64_t>(Now() + m_timeDifference) : 0;
}

// --- The pumping thread

void World::Login(json arguments) {
    End();
    const auto line = std::make_shared<Line>();
    {
        std::lock_guard lock(m_mutex);
        m_line = line;
        m_resume.clear();
    }
    m_thread = std::thread(
        [this, line, login = json{{"id", 0}, {"call", "world_login"}, {"args", std::move(arguments)}}] {
            Run(line, login);
        });
}

void World::Ask(const char* call, json arguments, result_cb callback, void* host) {
    const uint64_t id = ++m_lastId;
    m_open[id] = {callback, host, std::chrono::steady_clock::now()};
    if (const auto found = prepared.find(call); found != prepared.end()) {
        qelb::Post([this, id, answer = found->second] { Answer(id, answer.status, answer.data); });
        prepared.erase(found);
    } else if (!Send({{"id", id}, {"call", call}, {"args", std::move(arguments)}})) {
        qelb::Post([this, id] { Answer(id, ConnectError, std::nullopt); });
    }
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
    const bool sent = Send({{"id", id}, {"call", call}, {"args", std::move(arguments)}});
    std::unique_lock lock(m_mutex);
    if (sent) m_news.wait_for(lock, 2s, [&] { return m_blocking[id].answered; });
    std::optional<std::string> data = std::move(m_blocking[id].data);
    m_blocking.erase(id);
    return data;
}

void World::Disconnect() {
    std::shared_ptr<Line> line;
    {
        std::lock_guard lock(m_mutex);
        line.swap(m_line);
        m_connected = false;
    }
    m_news.notify_all();
    if (line) line->Close();
    Lost();
}

void World::End() {
    Disconnect();
    if (m_thread.joinable()) m_thread.join();
}

void World::Lost() {
    for (const auto& [id, request] : m_open) {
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
    const Listener& listener = listeners[kind];
    if (!listener.callback) return;
    const auto length = static_cast<int32_t>(data ? data->size() : 0);
    if (kind == "world") {
        reinterpret_cast<world_event_cb>(listener.callback)(type, error, detail, qelb::HandOut(data), length,
                                                            listener.host);
    } else {
        reinterpret_cast<event_cb>(listener.callback)(type, qelb::HandOut(data), length, listener.host);
    }
}

// --- Any thread

bool World::Send(const json& message) {
    std::shared_ptr<Line> line;
    {
        std::lock_guard lock(m_mutex);
        line = m_line;
    }
    return line && m_connected && line->Send(message.dump(-1, ' ', false, json::error_handler_t::replace));
}

void World::PostEvent(int type, int error, int detail, std::optional<std::string> data) {
    qelb::Post([=, this, data = std::move(data)] { Deliver("world", type, error, detail, data); });
}

// --- The line's own thread

void World::Run(std::shared_ptr<Line> line, json login) {
    const std::string address = qelb::Option("business_domain") + "/world";
    if (!line->Connect(address) || !line->Send(login.dump())) {
        PostEvent(LoginFailed, QueueConnectFailed, 0, "");
        return;
    }
    m_connected = true;
    do Read(*line);
    while (Reconnect(line));
}

void World::Read(Line& line) {
    std::string message;
    while (line.Receive(message)) Receive(message);
}

void World::Receive(const std::string& message) {
    const size_t end = std::min(message.find('\n'), message.size());
    const json head = json::parse(message.substr(0, end), nullptr, false);
    if (!head.is_object()) return;
    std::optional<std::string> data;
    if (head.value("data", false)) data = message.substr(std::min(end + 1, message.size()));
    if (head.contains("time")) {
        m_timeDifference = head["time"].get<int64_t>() - Now();
        m_timeKnown = true;
    }
    if (head.contains("resume")) {
        std::lock_guard lock(m_mutex);
        m_resume = head["resume"].get<std::string>();
    }
    if (head.contains("event")) {
        qelb::Post([=, this] {
            Deliver(head["event"], head.value("type", 0), head.value("error", 0), head.value("detail", 0),
                    data);
        });
        return;
    }
    const uint64_t id = head.value("id", uint64_t{0});
    {
        std::lock_guard lock(m_mutex);
        if (const auto found = m_blocking.find(id); found != m_blocking.end()) {
            found->second = {data, true};
            m_news.notify_all();
            return;
        }
    }
    qelb::Post([=, this, arrived = std::chrono::steady_clock::now()] {
        if (const auto found = m_open.find(id); found != m_open.end()) {
            const auto taken = arrived - found->second.sent;
            m_latency =
                static_cast<uint32_t>(std::chrono::duration_cast<std::chrono::milliseconds>(taken).count());
        }
        Answer(id, head.value("status", 0), data);
    });
}

/// After the line broke: tries again until the time-out. False when it was closed on purpose or for good.
bool World::Reconnect(std::shared_ptr<Line>& line) {
    const auto wanted = [&] {
        std::lock_guard lock(m_mutex);
        return m_line == line && !m_resume.empty();
    };
    if (!wanted()) return false;
    qelb::Post([this] { Lost(); });
    PostEvent(Reconnecting);
    const auto limit = std::chrono::steady_clock::now() + std::chrono::seconds(reconnectSeconds);
    const std::string address = qelb::Option("business_domain") + "/world";
    while (wanted() && std::chrono::steady_clock::now() < limit) {
        const auto next = std::make_shared<Line>();
        if (next->Connect(address)) {
            std::lock_guard lock(m_mutex);
            if (m_line != line) return false;
            m_line = line = next;
            next->Send(json{{"id", 0}, {"call", "world_resume"}, {"args", json::array({m_resume})}}.dump());
            PostEvent(Reconnected);
            return true;
        }
        std::this_thread::sleep_for(250ms);
    }
    if (!wanted()) return false;
    m_connected = false;
    PostEvent(Disconnected, ReconnectFailed);
    return false;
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
