#include <deque>

#include "outside/server/Certificate.h"
#include "outside/server/Signature.h"
#include "outside/server/routes/Routes.h"
#include "outside/server/speech/Assistant.h"
#include "outside/server/speech/Envelope.h"

namespace outside {

namespace {

using namespace std::chrono_literals;

/// `PieceTime`: pause between two pieces of a streamed answer. `DrawingTime`: how long the assistant pretends
/// to draw a picture.
constexpr auto PieceTime = 30ms, DrawingTime = 1200ms;
/// Number of drawing tasks to remember. Older ones are dropped.
constexpr size_t MostTasks = 100;

/// A drawing that a user has asked for. `picture`: name of the file in answers/pictures.
struct Task {
    std::string id, picture;
    std::chrono::system_clock::time_point created = std::chrono::system_clock::now();
};

/// Answers users' questions as the assistant. If she is asked for a drawing, the answer is the id of a task,
/// and the client asks for the task's state until the picture is ready.
class Chat {
public:
    explicit Chat(const LocalServer& server) : m_server(server), m_assistant(server.Options()) {}

    /// Answers the question in the request. `streamed`: whether the answer is sent in small pieces.
    void AnswerQuestion(const Request& request, const Reply& reply, bool streamed) {
        speech::Respond(request.body, reply, [&](const Json& body) {
            const std::string question = body.at("content");
            if (body.at("skill_id") != m_server.Options().smartChatSkillId)
                return Send(reply, speech::Failure("err4004", "there is no such skill"));
            if (question.size() > limits::Sentence)
                return Send(reply, speech::Failure("err4001", "the question is too long"));

            // The id of the user's space. Some answers are only given in certain spaces.
            const uint64_t space = body.value("extra", Json::object()).value("space", uint64_t{0});
            const speech::Assistant::Reply answer = m_assistant.Ask(question, space);
            Json data = {{"answer", answer.text}, {"session_id", RandomKey(8)}};
            if (!answer.picture.empty()) {
                // The client asks for the drawing later, with the task's id (see SendTaskState()).
                data["answer"] = "";
                data["task_id"] = StartTask(answer.picture);
            } else if (!answer.place.empty()) {
                data["intents"] = Json::array({NavigationIntent(answer.place)});
            }

            if (streamed)
                Stream(reply, data);
            else
                Send(reply, speech::Success(data));
        });
    }

    /// Tells the client whether a drawing is ready, and then where to download it. All pictures exist
    /// already. A drawing is ready when `DrawingTime` has passed.
    void SendTaskState(const Request& request, const Reply& reply) const {
        const std::string id = request.Query("task_id");
        const auto task =
            std::find_if(m_tasks.begin(), m_tasks.end(), [&](const Task& t) { return t.id == id; });
        if (task == m_tasks.end()) return Send(reply, speech::Failure("err4004", "there is no such task"));

        using namespace std::chrono;
        const auto toMilliseconds = [](system_clock::time_point time) {
            return duration_cast<milliseconds>(time.time_since_epoch()).count();
        };
        const system_clock::time_point now = system_clock::now(), finished = task->created + DrawingTime;
        Json data = {{"task_id", id},
                     {"img_url", ""},
                     {"task_status", "inProcess"},
                     {"created_time", toMilliseconds(task->created)},
                     {"updated_time", toMilliseconds(std::min(now, finished))}};
        if (now >= finished) {
            data["task_status"] = "success";
            data["img_url"] = m_server.Url("/pictures/" + task->picture);
        }
        Send(reply, speech::Success(data));
    }

private:
    /// Returns the part of an answer that makes the assistant point at a place in the space.
    static Json NavigationIntent(const std::string& place) {
        const Json slot = {{"slot_name", "user_nav_target"},
                           {"slot_values", Json::array({Json{{"normalized_word", place}}})}};
        return {{"intent_name", "NAV"}, {"slots", Json::array({slot})}};
    }

    /// Pretends to start drawing a picture, and returns the task's id.
    std::string StartTask(const std::string& picture) {
        m_tasks.push_back({RandomKey(8), picture});
        if (m_tasks.size() > MostTasks) m_tasks.pop_front();
        return m_tasks.back().id;
    }

    /// Sends the answer as server-sent events with a few characters each. Only the last event has all fields
    /// of `data`, such as the id of a drawing task.
    void Stream(const Reply& reply, Json data) const {
        constexpr size_t PieceBytes = 6;
        const auto events = std::make_shared<std::deque<std::string>>();
        const auto addEvent = [&](const Json& eventData) {
            events->push_back("data:" + speech::Success(eventData).dump() + "\n\n");
        };

        const std::string text = data["answer"];
        size_t start = 0;
        while (text.size() - start > PieceBytes) {
            size_t end = start + PieceBytes;
            // Don't cut a character in two: in UTF-8, all bytes of a character but the first begin with the
            // bits 10.
            while (end < text.size() && (text[end] & 0xC0) == 0x80) ++end;
            // The last piece belongs to the last event.
            if (end == text.size()) break;
            addEvent({{"answer", text.substr(start, end - start)}, {"session_id", data["session_id"]}});
            start = end;
        }
        data["answer"] = text.substr(start);
        addEvent(data);

        reply.Header("Content-Type", "text/event-stream");
        SendNextEvent(reply, events);
    }

    /// Sends the first of the events, and the others later, one by one. `events` must not be empty.
    void SendNextEvent(const Reply& reply, const std::shared_ptr<std::deque<std::string>>& events) const {
        const bool isConnected = reply.Write(std::move(events->front()));
        if (!isConnected) return;

        events->pop_front();
        if (events->empty()) {
            reply.End();
            return;
        }
        m_server.After(PieceTime, [this, reply, events] { SendNextEvent(reply, events); });
    }

    const LocalServer& m_server;
    speech::Assistant m_assistant;
    std::deque<Task> m_tasks;
};

/// Returns a handler that calls `handler` only if the user is signed in; otherwise the response has status
/// 401.
LocalServer::Handler RequireSignIn(const LocalServer& server, const LocalServer::Handler& handler) {
    return [&server, handler](const Request& request, Reply reply) {
        const bool isSignedIn = !server.Options().accounts->Find(request).empty();
        if (isSignedIn)
            handler(request, reply);
        else
            reply.Status(401).Send("nobody is signed in\n");
    };
}

/// Adds a route under both of its paths. Clients use the second one if their chat service is set to the
/// internal environment, where users must be signed in. Both paths require a signed request.
void AddChatRoute(LocalServer& server, const std::string& method, const std::string& path,
                  const LocalServer::Handler& handler) {
    server.Route(method, "/meta/client/api/ai/v1/smart/chat" + path, RequireSignature(server, handler));
    server.Route(method, "/ostrel/api/v2/vr/client/ai/smart/chat" + path,
                 RequireSignature(server, RequireSignIn(server, handler)));
}

}  // namespace

/// Adds the routes of the assistant, who answers typed or spoken questions and draws pictures.
void AddAssistant(LocalServer& server) {
    const auto chat = std::make_shared<Chat>(server);
    const auto answerAtOnce = [chat](const Request& request, Reply reply) {
        chat->AnswerQuestion(request, reply, /*streamed=*/false);
    };
    const auto streamAnswer = [chat](const Request& request, Reply reply) {
        chat->AnswerQuestion(request, reply, /*streamed=*/true);
    };
    const auto sendTaskState = [chat](const Request& request, Reply reply) {
        chat->SendTaskState(request, reply);
    };
    AddChatRoute(server, "POST", "/text_to_text/assemble", answerAtOnce);
    AddChatRoute(server, "POST", "/text_to_text/assemble/stream", streamAnswer);
    AddChatRoute(server, "GET", "/text_to_img/task/info", sendTaskState);
    server.ServeFolder("/pictures", AnswersFolder(server.Options()) / "pictures");
}

}  // namespace outside
