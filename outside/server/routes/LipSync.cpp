#include "outside/server/Codes.h"
#include "outside/server/Json.h"
#include "outside/server/routes/Routes.h"
#include "outside/server/speech/Envelope.h"
#include "outside/server/speech/Mouth.h"

namespace outside {

namespace {

constexpr int MostWaiting = 20;

/// A message to the client; its body is a text that holds an object.
std::string Message(const char* action, const Json& body) {
    return Json{{"action", action}, {"body", body.dump()}}.dump();
}

/// One message for each 40 ms of the speech: a small WAV file, and what the face does meanwhile.
std::vector<std::string> Frames(const speech::Speech& said) {
    constexpr size_t Samples = speech::Rate / 25;
    const std::vector<speech::Face> faces = speech::Faces(said);
    speech::Samples sound = said.samples;
    sound.resize(faces.size() * Samples);
    std::vector<std::string> frames;
    for (size_t i = 0; i < faces.size(); ++i) {
        Json values;
        for (size_t k = 0; k < std::size(speech::Face::Names); ++k)
            values[std::string(speech::Face::Names[k])] = std::round(faces[i].weights[k] * 100) / 100.0;
        const std::string piece = speech::ToWav(std::span(sound).subspan(i * Samples, Samples));
        const Json agent = {{"audio", ToBase64(piece)}, {"values", std::move(values)}};
        frames.push_back(Message("THREEJS", {{"initial", i == 0},
                                             {"frame_size", faces.size()},
                                             {"frame", {{"animation", {{"agent", agent}}}}},
                                             {"last", i + 1 == faces.size()}}));
    }
    return frames;
}

/// One client: tells who it is, then gets each of its sentences spoken, in turn.
class Line : public std::enable_shared_from_this<Line> {
public:
    Line(const LocalServer& server, Socket socket) : m_server(server), m_socket(std::move(socket)) {}

    void Take(const std::string& message) {
        try {
            const Json json = ParseJson(message);
            const std::string action = json.at("action");
            // It only keeps the line open.
            if (action == "HEART_BEAT") return;
            const Json body = ParseJson(json.at("body").get_ref<const std::string&>());
            if (action == "CONNECT") return Connect(body);
            if (!m_known) return m_socket.Close(1008, "nobody has connected");
            if (action == "TEXT_RENDER") return Render(body.at("text"), body.at("per"));
            Fail("there is no such action");
        } catch (const Json::exception&) {
            Fail("the message can't be read");
        }
    }

private:
    void Connect(const Json& body) {
        const ServerOptions& options = m_server.Options();
        m_known = body.at("appId") == options.lipSyncAppId && body.at("appKey") == options.lipSyncAppKey;
        m_socket.SendText(Json{{"action", "CONNECT"}, {"message", m_known ? "success" : "refused"}}.dump());
    }

    void Render(const std::string& text, int voice) {
        if (text.size() > limits::Sentence) return Fail("the text is too long");
        if (m_waiting == MostWaiting) return Fail("too many texts wait");
        ++m_waiting;
        m_server.Work(
            speech::Speaking, [=] { return Frames(speech::Say(text, {.woman = voice != speech::Man})); },
            [self = shared_from_this(), text](std::optional<std::vector<std::string>>& frames) {
                --self->m_waiting;
                if (!frames) return self->Fail("there is no voice");
                self->m_socket.SendText(Message("DOWN_SUBTITLE", {{"content", text}}));
                for (std::string& frame : *frames) self->m_socket.SendText(std::move(frame));
            });
    }

    /// Clients pass over actions that they don't know, but read every body.
    void Fail(const char* reason) {
        m_socket.SendText(Json{{"action", "ERROR"}, {"message", reason}, {"body", "{}"}}.dump());
    }

    const LocalServer& m_server;
    Socket m_socket;
    bool m_known = false;
    int m_waiting = 0;
};

}  // namespace

/// Speaks sentences and moves a face with them.
void AddLipSync(LocalServer& server) {
    server.OnSocket("/digitalhuman-ws", [&server](const Request&, Socket socket) {
        const auto line = std::make_shared<Line>(server, socket);
        socket.OnMessage([line](const std::string& message, bool) { line->Take(message); });
    });
}

}  // namespace outside
