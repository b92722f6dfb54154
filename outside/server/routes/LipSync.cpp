#include "outside/server/Encoding.h"
#include "outside/server/Json.h"
#include "outside/server/routes/Routes.h"
#include "outside/server/speech/Envelope.h"
#include "outside/server/speech/Mouth.h"

namespace outside {

namespace {

/// Number of texts of one client that may wait for the speech synthesis.
constexpr int MostWaiting = 20;

/// Returns a message for the client. Its `body` is a string that contains JSON.
std::string Message(const char* action, const Json& body) {
    return Json{{"action", action}, {"body", body.dump()}}.dump();
}

/// Returns the messages for a speech, one for each frame of 40 ms. Each message contains the frame's sound as
/// a WAV file, and the blend-shape weights of the face.
std::vector<std::string> FrameMessages(const speech::Speech& said) {
    constexpr size_t FrameSamples = speech::Rate / 25;
    const std::vector<speech::Face> faces = speech::FaceAnimation(said);
    // Fill the last frame with silence.
    speech::Samples sound = said.samples;
    sound.resize(faces.size() * FrameSamples);

    std::vector<std::string> messages;
    for (size_t i = 0; i < faces.size(); ++i) {
        Json weights;
        for (size_t k = 0; k < std::size(speech::Face::Names); ++k)
            weights[std::string(speech::Face::Names[k])] = std::round(faces[i].weights[k] * 100) / 100.0;
        const std::string wav = speech::ToWav(std::span(sound).subspan(i * FrameSamples, FrameSamples));
        const Json agent = {{"audio", ToBase64(wav)}, {"values", std::move(weights)}};
        messages.push_back(Message("THREEJS", {{"initial", i == 0},
                                               {"frame_size", faces.size()},
                                               {"frame", {{"animation", {{"agent", agent}}}}},
                                               {"last", i + 1 == faces.size()}}));
    }
    return messages;
}

/// The connection to one client. The client identifies itself with CONNECT. Then it sends sentences, and gets
/// the speech and the face's movement for each of them, in the same order.
class LipSyncClient : public std::enable_shared_from_this<LipSyncClient> {
public:
    LipSyncClient(const LocalServer& server, Socket socket) : m_server(server), m_socket(std::move(socket)) {}

    /// Handles a message from the client: JSON with an `action`, and usually a `body`.
    void Receive(const std::string& message) {
        try {
            const Json json = ParseJson(message);
            const std::string action = json.at("action");
            // Clients send this only to keep the connection open.
            if (action == "HEART_BEAT") return;
            const Json body = ParseJson(json.at("body").get_ref<const std::string&>());
            if (action == "CONNECT") {
                Connect(body);
            } else if (!m_signedIn) {
                constexpr int PolicyViolation = 1008;
                m_socket.Close(PolicyViolation, "the first message must be CONNECT, with a valid key");
            } else if (action == "TEXT_RENDER") {
                Render(body.at("text"), /*voice=*/body.at("per"));
            } else {
                SendError("there is no such action");
            }
        } catch (const Json::exception&) {
            SendError("the message can't be read");
        }
    }

private:
    /// Checks the client's id and key, and tells the client the result.
    void Connect(const Json& body) {
        const ServerOptions& options = m_server.Options();
        m_signedIn = body.at("appId") == options.lipSyncAppId && body.at("appKey") == options.lipSyncAppKey;
        m_socket.SendText(
            Json{{"action", "CONNECT"}, {"message", m_signedIn ? "success" : "refused"}}.dump());
    }

    /// Speaks a text on another thread. Then sends the text as a subtitle, the speech and the face's
    /// movement.
    void Render(const std::string& text, int voice) {
        if (text.size() > limits::Sentence) return SendError("the text is too long");
        if (m_waitingTexts == MostWaiting) return SendError("too many texts are waiting");
        ++m_waitingTexts;

        const auto speak = [text, voice] {
            return FrameMessages(speech::Synthesise(text, {.woman = voice != speech::MaleVoice}));
        };
        const auto onSpoken = [self = shared_from_this(),
                               text](std::optional<std::vector<std::string>>& messages) {
            --self->m_waitingTexts;
            if (!messages) return self->SendError("the speech synthesis has failed");
            self->m_socket.SendText(Message("DOWN_SUBTITLE", {{"content", text}}));
            for (std::string& message : *messages) self->m_socket.SendText(std::move(message));
        };
        m_server.RunInBackground(speech::SpeakingThread, speak, onSpoken);
    }

    /// Sends an error. The body has to be valid JSON: clients ignore an action that they don't know, but may
    /// still parse the body.
    void SendError(const char* reason) {
        m_socket.SendText(Json{{"action", "ERROR"}, {"message", reason}, {"body", "{}"}}.dump());
    }

    const LocalServer& m_server;
    Socket m_socket;
    bool m_signedIn = false;
    int m_waitingTexts = 0;
};

}  // namespace

/// Adds the WebSocket that turns sentences into speech and matching movements of a face.
void AddLipSync(LocalServer& server) {
    server.OnSocket("/digitalhuman-ws", [&server](const Request&, Socket socket) {
        const auto client = std::make_shared<LipSyncClient>(server, socket);
        socket.OnMessage([client](const std::string& message, bool) { client->Receive(message); });
    });
}

}  // namespace outside
