#include <deque>

#include "outside/server/Certificate.h"
#include "outside/server/Signature.h"
#include "outside/server/routes/Routes.h"
#include "outside/server/speech/Assistant.h"
#include "outside/server/speech/Envelope.h"

namespace outside {

namespace {

using namespace std::chrono_literals;

constexpr auto PieceTime = 30ms, DrawingTime = 1200ms;
constexpr size_t MostTasks = 100;

struct Task {
    std::string id, picture;
    std::chrono::system_clock::time_point created = std::chrono::system_clock::now();
};

/// Answers users' questions as the assistant. If she is asked for a drawing, the answer is the id of a task,
/// and the client asks for the task's state until the picture is ready.
class Chat {
public:
    explicit Chat(const LocalServer& server) : m_server(server), m_assistant(server.Options()) {}

    void AnswerQuestion(const Request& request, const Reply& reply, bool streamed) {
        speech::Respond(request.body, reply, [&](const Json& body) {
            const std::string question = body.at("content");
            if (body.at("skill_id") != m_server.Options().smartChatSkillId)
                return Send(reply, speech::Failure("err4004", "there is no such skill"));
            if (question.size() > limits::Sentence)
                return Send(reply, speech::Failure("err4001", "the question is too long"));
            const uint64_t space = body.value("extra", Json::object()).value("space", uint64_t{0});
            const speech::Assistant::Reply answer = m_assistant.Ask(question, space);
            Json data = {{"answer", answer.text}, {"session_id", RandomKey(8)}};
            if (!answer.picture.empty()) {
                data["answer"] = "";
                data["task_id"] = StartTask(answer.picture);
            } else if (!answer.place.empty()) {
                data["intents"] = Json::array({NavigationIntent(answer.place)});
            }
            streamed ? Stream(reply, data) : Send(reply, speech::Success(data));
        });
    }

    void SendTaskState(const Request& request, const Reply& reply) const {
        const std::string id = request.Query("task_id");
        const auto task =
            std::find_if(m_tasks.begin(), m_tasks.end(), [&](const Task& t) { return t.id == id; });
        if (task == m_tasks.end()) return Send(reply, speech::Failure("err4004", "there is no such task"));
        using namespace std::chrono;
        const auto now = system_clock::now(), ready = task->created + DrawingTime;
        const auto stamp = [](auto time) {
            return duration_cast<milliseconds>(time.time_since_epoch()).count();
        };
        Json data = {{"task_id", id},
                     {"img_url", ""},
                     {"task_status", "inProcess"},
                     {"created_time", stamp(task->created)},
                     {"updated_time", stamp(std::min(now, ready))}};
        if (now >= ready) {
            data["task_status"] = "success";
            data["img_url"] = m_server.Url("/pictures/" + task->picture);
        }
        Send(reply, speech::Success(data));
    }

private:
    static Json NavigationIntent(const std::string& place) {
        const Json slot = {{"slot_name", "user_nav_target"},
                           {"slot_values", Json::array({Json{{"normalized_word", place}}})}};
        return {{"intent_name", "NAV"}, {"slots", Json::array({slot})}};
    }

    std::string StartTask(const std::string& picture) {
        m_tasks.push_back({RandomKey(8), picture});
        if (m_tasks.size() > MostTasks) m_tasks.pop_front();
        return m_tasks.back().id;
    }

    /// Sends the answer as server-sent events with a few characters each. Only the last event has all fields
    /// of `data`, such as the id of a drawing task.
    void Stream(const Reply& reply, Json data) const {
        constexpr size_t Piece = 6;
        const auto events = std::make_shared<std::deque<std::string>>();
        const auto add = [&](const Json& one) {
            events->push_back("data:" + speech::Success(one).dump() + "\n\n");
        };
        const std::string text = data["answer"];
        size_t from = 0;
        while (text.size() - from > Piece) {
            size_t end = from + Piece;
            // Don't cut a character in two.
            while (end < text.size() && (text[end] & 0xC0) == 0x80) ++end;
            if (end == text.size()) break;
            add({{"answer", text.substr(from, end - from)}, {"session_id", data["session_id"]}});
            from = end;
        }
        data["answer"] = text.substr(from);
        add(data);
        reply.Header("Content-Type", "text/event-stream");
        SendNext(reply, events);
    }

    void SendNext(const Reply& reply, const std::shared_ptr<std::deque<std::string>>& events) const {
        if (!reply.Write(std::move(events->front()))) return;
        events->pop_front();
        if (events->empty()) return reply.End();
        m_server.After(PieceTime, [this, reply, events] { SendNext(reply, events); });
    }

    const LocalServer& m_server;
    speech::Assistant m_assistant;
    std::deque<Task> m_tasks;
};

}  // namespace

/// Adds the routes of the assistant, who answers typed or spoken questions and draws pictures. Each route has
/// two paths: one for all clients, and one only for signed-in users.
void AddAssistant(LocalServer& server) {
    const auto chat = std::make_shared<Chat>(server);
    const auto guard = [&server](LocalServer::Handler handler) {
        return [&server, handler](const Request& request, Reply reply) {
            if (!server.Options().accounts->Find(request).empty()) return handler(request, reply);
            reply.Status(401).Send("nobody is signed in\n");
        };
    };
    const auto add = [&](const std::string& method, const std::string& path,
                         const LocalServer::Handler& handler) {
        server.Route(method, "/meta/client/api/ai/v1/smart/chat" + path, OnlySigned(server, handler));
        server.Route(method, "/ostrel/api/v2/vr/client/ai/smart/chat" + path,
                     OnlySigned(server, guard(handler)));
    };
    for (const bool streamed : {false, true}) {
        add("POST", std::string("/text_to_text/assemble") + (streamed ? "/stream" : ""),
            [chat, streamed](const Request& request, Reply reply) {
                chat->AnswerQuestion(request, reply, streamed);
            });
    }
    add("GET", "/text_to_img/task/info",
        [chat](const Request& request, Reply reply) { chat->SendTaskState(request, reply); });
    server.ServeFolder("/pictures", AnswersFolder(server.Options()) / "pictures");
}

}  // namespace outside
