#include <atomic>

#include "outside/server/Codes.h"
#include "outside/server/Json.h"
#include "outside/server/Signature.h"
#include "outside/server/routes/Routes.h"
#include "outside/server/speech/Assistant.h"
#include "outside/server/speech/Ears.h"
#include "outside/server/speech/Envelope.h"
#include "outside/server/speech/Voice.h"

namespace outside {

namespace {

constexpr size_t LongestRecording = 60 * speech::Rate * sizeof(int16_t);
/// So many wait. Whoever leaves doesn't take along what they asked for.
constexpr size_t MostTexts = 100, MostRecordings = 20;
constexpr char Recognising[] = "recognising";

// ---- Speaking

void Say(const LocalServer& server, const Json& body, const Reply& reply) {
    const std::string text = body.at("text"), format = body.at("format");
    if (format != "wav" && format != "pcm-16k" && format != "pcm-8k")
        return Send(reply, speech::Failure("err4003", "only wav, pcm-16k and pcm-8k can be had"));
    if (text.size() > limits::Sentence)
        return Send(reply, speech::Failure("err4001", "the text is too long"));
    if (server.Waiting(speech::Speaking) >= MostTexts)
        return Send(reply, speech::Failure("err5000", "there is no voice at the moment"));
    const speech::Manner manner{body.at("voice") != speech::Man, body.at("speed"), body.at("pitch"),
                                body.at("volume")};
    const auto say = [=] {
        const speech::Samples samples = speech::Say(text, manner).samples;
        const std::string sound = format == "wav" ? speech::ToWav(samples)
                                  : format == "pcm-16k"
                                      ? speech::ToBytes(samples)
                                      : speech::ToBytes(speech::Resample(samples, speech::Rate, 8000));
        return ToBase64(sound);
    };
    server.Work(speech::Speaking, say, [reply](const std::optional<std::string>& audio) {
        Send(reply,
             audio ? speech::Success({{"audio", *audio}}) : speech::Failure("err5000", "there is no voice"));
    });
}

// ---- Understanding

/// What recognises speech, with the sentences that it should expect.
struct Listeners {
    explicit Listeners(const ServerOptions& options) : assistant(options) {}

    speech::Assistant assistant;
    std::shared_ptr<speech::Ears> ears = std::make_shared<speech::Ears>();
};

void Recognise(const LocalServer& server, Listeners& listeners, const Json& body, const Reply& reply) {
    if (body.at("format") != "pcm" || body.at("rate") != speech::Rate)
        return Send(reply, speech::Failure("err4003", "only pcm with 16000 samples a second is understood"));
    if (server.Waiting(Recognising) >= MostRecordings)
        return Send(reply, speech::Failure("err5000", "nobody can listen at the moment"));
    const auto bytes = FromBase64(body.at("speech").get_ref<const std::string&>());
    if (!bytes || body.at("len") != bytes->size())
        return Send(reply, speech::Failure("err4000", "the sound isn't whole"));
    if (bytes->size() > LongestRecording)
        return Send(reply, speech::Failure("err4001", "the sound is too long"));
    const auto hear = [ears = listeners.ears, expected = listeners.assistant.Questions(),
                       samples = speech::FromBytes(*bytes)] {
        const auto ear = ears->Take();
        ear->Expect(expected);
        return ear->Hear(samples);
    };
    server.Work(Recognising, hear, [reply](const std::optional<std::string>& text) {
        Send(reply, text ? speech::Success({{"result", *text}})
                         : speech::Failure("err5000", "nobody can listen at the moment"));
    });
}

/// One speech that is understood while it goes on: START, then sound, then FINISH or CANCEL.
class Dictation : public std::enable_shared_from_this<Dictation> {
public:
    Dictation(const LocalServer& server, Listeners& listeners, Socket socket)
        : m_server(server), m_listeners(listeners), m_socket(std::move(socket)) {}

    void Take(const std::string& message, bool binary) {
        if (m_ended) return;
        if (binary) return TakeSound(message);
        const Json json = ParseJson(message, false);
        const std::string type = json.is_object() && json.contains("type") && json["type"].is_string()
                                     ? json["type"].get<std::string>()
                                     : "";
        if (type == "START" && !m_ear) return Start(json.value("data", Json()));
        if (type == "FINISH" && m_ear) return Finish();
        if (type == "CANCEL") return End();
        Fail("this message has no meaning here");
    }
    /// Drops the sound that still waits.
    void End() {
        m_ended = true;
        m_socket.Close();
    }

private:
    using Heard = std::optional<speech::Ear::Heard>;

    void Start(const Json& data) {
        if (!data.is_object() || data.value("format", Json()) != "pcm" ||
            data.value("sample", Json()) != speech::Rate)
            return Fail("only pcm with 16000 samples a second is understood");
        m_ear = std::make_shared<std::shared_ptr<speech::Ear>>();
        Listen(
            [ear = m_ear, ears = m_listeners.ears, expected = m_listeners.assistant.Questions()]() -> Heard {
                *ear = ears->Take();
                (*ear)->Expect(expected);
                return std::nullopt;
            });
    }

    void TakeSound(const std::string& bytes) {
        if (!m_ear) return Fail("sound came before START");
        m_waiting += bytes.size();
        if (m_waiting > LongestRecording) return Fail("the sound comes too fast");
        Listen([ear = m_ear, samples = speech::FromBytes(bytes)] { return (*ear)->Listen(samples); },
               [this, size = bytes.size()] { m_waiting -= size; });
    }

    void Finish() {
        Listen([ear = m_ear] { return (*ear)->Finish(); }, [this] { End(); });
    }

    /// Everything in the order in which it came.
    void Listen(
        std::function<Heard()> listen, std::function<void()> then = [] {}) {
        const auto unlessEnded = [self = shared_from_this(), listen = std::move(listen)] {
            return self->m_ended ? Heard() : listen();
        };
        // A long recording of somebody else's doesn't hold it up.
        m_server.Work("listening", unlessEnded,
                      [self = shared_from_this(), then = std::move(then)](const std::optional<Heard>& heard) {
                          if (self->m_ended) return;
                          if (!heard) return self->Fail("nobody can listen at the moment");
                          if (*heard) self->Tell(**heard);
                          then();
                      });
    }

    void Tell(const speech::Ear::Heard& heard) {
        // Whoever reads it puts the sentences together as they come; a number may have pauses.
        const bool apart =
            m_told && !heard.text.empty() && !std::isdigit(static_cast<unsigned char>(heard.text[0]));
        const Json result = {{"type", heard.finished ? "FIN_TEXT" : "MID_TEXT"},
                             {"err_no", 0},
                             {"result", (apart ? " " : "") + heard.text}};
        m_socket.SendText(result.dump());
        if (heard.finished && !heard.text.empty()) m_told = true;
    }

    void Fail(const char* reason) {
        m_socket.SendText(
            Json{{"type", "FIN_TEXT"}, {"err_no", 4000}, {"err_msg", reason}, {"result", ""}}.dump());
        End();
    }

    const LocalServer& m_server;
    Listeners& m_listeners;
    Socket m_socket;
    /// Only the other thread looks into it.
    std::shared_ptr<std::shared_ptr<speech::Ear>> m_ear;
    std::atomic<bool> m_ended = false;
    bool m_told = false;
    size_t m_waiting = 0;
};

}  // namespace

/// Speech as a service: a text becomes sound, a recording becomes text, and so does what somebody is just
/// saying. The Chinese voice understands Chinese and English texts; recognition knows English only.
void AddSpeech(LocalServer& server) {
    const std::string tasks = "/meta/open/api/capability/v1/task";
    const auto add = [&](const std::string& path, std::function<void(const Json&, const Reply&)> handler) {
        server.Route(
            "POST", tasks + path, OnlySigned(server, [handler](const Request& request, Reply reply) {
                if (request.Header("Response-Type") != "sync")
                    return Send(reply, speech::Failure("err4000", "only answers at once can be had"));
                speech::Respond(request.body, reply, [&](const Json& body) { handler(body, reply); });
            }));
    };
    add("/text2audio/submit", [&server](const Json& body, const Reply& reply) { Say(server, body, reply); });
    const auto listeners = std::make_shared<Listeners>(server.Options());
    add("/standard/asr/submit", [&server, listeners](const Json& body, const Reply& reply) {
        Recognise(server, *listeners, body, reply);
    });
    server.OnSocket(
        "/meta/open/ws/capability/v1/task/realtime/asr/submit",
        [&server, listeners](const Request& opening, Socket socket) {
            if (!IsSigned(opening.Header("X-Qor-Signature"), TextToSign(opening), server.Options()))
                return socket.Close(1008, "the signature is missing or wrong");
            const auto dictation = std::make_shared<Dictation>(server, *listeners, socket);
            socket.OnMessage(
                [dictation](const std::string& message, bool binary) { dictation->Take(message, binary); });
            socket.OnClose([dictation](int, const std::string&) { dictation->End(); });
        });
}

}  // namespace outside
