#include <atomic>

#include "outside/server/Encoding.h"
#include "outside/server/Json.h"
#include "outside/server/Signature.h"
#include "outside/server/routes/Routes.h"
#include "outside/server/speech/Assistant.h"
#include "outside/server/speech/Envelope.h"
#include "outside/server/speech/RecogniserPool.h"
#include "outside/server/speech/Voice.h"

namespace outside {

namespace {

/// Size of 60 seconds of sound, in bytes.
constexpr size_t LongestRecording = 60 * speech::Rate * sizeof(int16_t);
/// `MostTexts`: how many texts may wait to be spoken. `MostRecordings`: how many recordings may wait to be
/// recognised. Both numbers include those whose client has disconnected, since they stay in the queue.
constexpr size_t MostTexts = 100, MostRecordings = 20;
/// Names of the threads on which speech is recognised. Live speech has a thread of its own, so that long
/// recordings don't delay it.
constexpr char RecordingThread[] = "recognising", LiveThread[] = "listening";

// ---- Text to speech

/// Converts sound to the format that the client has asked for: "wav", "pcm-16k" or "pcm-8k".
std::string ToFormat(const speech::Samples& samples, const std::string& format) {
    if (format == "wav") return speech::ToWav(samples);
    if (format == "pcm-16k") return speech::ToBytes(samples);
    return speech::ToBytes(speech::Resample(samples, speech::Rate, 8000));
}

/// Speaks a text on another thread, then sends the sound.
void SendSpeech(const LocalServer& server, const Json& body, const Reply& reply) {
    const std::string text = body.at("text"), format = body.at("format");
    const bool isKnownFormat = format == "wav" || format == "pcm-16k" || format == "pcm-8k";
    if (!isKnownFormat)
        return Send(reply, speech::Failure("err4003", "the format must be wav, pcm-16k or pcm-8k"));
    if (text.size() > limits::Sentence)
        return Send(reply, speech::Failure("err4001", "the text is too long"));
    if (server.PendingWork(speech::SpeakingThread) >= MostTexts)
        return Send(reply, speech::Failure("err5000", "too many texts are waiting for the speech synthesis"));

    const speech::SynthesisOptions options{.woman = body.at("voice") != speech::MaleVoice,
                                           .speed = body.at("speed"),
                                           .pitch = body.at("pitch"),
                                           .volume = body.at("volume")};
    const auto speak = [text, format, options] {
        return ToBase64(ToFormat(speech::Synthesise(text, options).samples, format));
    };
    const auto onSpoken = [reply](const std::optional<std::string>& audio) {
        Send(reply, audio ? speech::Success({{"audio", *audio}})
                          : speech::Failure("err5000", "the speech synthesis has failed"));
    };
    server.RunInBackground(speech::SpeakingThread, speak, onSpoken);
}

// ---- Speech recognition

/// The speech recognisers. `assistant` supplies the questions that they should expect.
struct Recognition {
    explicit Recognition(const ServerOptions& options) : assistant(options) {}

    speech::Assistant assistant;
    std::shared_ptr<speech::RecogniserPool> recognisers = std::make_shared<speech::RecogniserPool>();
};

/// Recognises a whole recording, and sends the text.
void Recognise(const LocalServer& server, Recognition& recognition, const Json& body, const Reply& reply) {
    if (body.at("format") != "pcm" || body.at("rate") != speech::Rate)
        return Send(reply, speech::Failure("err4003", "the sound must be PCM with 16000 samples per second"));
    if (server.PendingWork(RecordingThread) >= MostRecordings)
        return Send(reply,
                    speech::Failure("err5000", "too many recordings are waiting for the speech recognition"));

    const auto bytes = FromBase64(body.at("speech").get_ref<const std::string&>());
    if (!bytes || body.at("len") != bytes->size())
        return Send(reply, speech::Failure("err4000", "the sound is incomplete or isn't valid Base64"));
    if (bytes->size() > LongestRecording)
        return Send(reply, speech::Failure("err4001", "the sound is too long"));

    const auto recognise = [pool = recognition.recognisers,
                            likelySentences = recognition.assistant.Questions(),
                            samples = speech::FromBytes(*bytes)] {
        const auto recogniser = pool->Acquire();
        recogniser->Expect(likelySentences);
        return recogniser->Recognise(samples);
    };
    const auto onRecognised = [reply](const std::optional<std::string>& text) {
        Send(reply, text ? speech::Success({{"result", *text}})
                         : speech::Failure("err5000", "the speech recognition has failed"));
    };
    server.RunInBackground(RecordingThread, recognise, onRecognised);
}

/// Recognises speech while the user is still speaking. The client sends START, then sound, then FINISH or
/// CANCEL.
class Dictation : public std::enable_shared_from_this<Dictation> {
public:
    Dictation(const LocalServer& server, Recognition& recognition, Socket socket)
        : m_server(server), m_recognition(recognition), m_socket(std::move(socket)) {}

    void Receive(const std::string& message, bool binary) {
        if (m_ended) return;
        if (binary) return RecogniseSound(message);

        const Json json = ParseJson(message, /*throws=*/false);
        const bool hasType = json.is_object() && json.contains("type") && json["type"].is_string();
        const std::string type = hasType ? json["type"].get<std::string>() : "";
        const bool isStarted = m_slot != nullptr;  // set by Start()
        if (type == "START" && !isStarted)
            Start(json.value("data", Json()));
        else if (type == "FINISH" && isStarted)
            Finish();
        else if (type == "CANCEL")
            End();
        else
            Fail("this message is unknown, or was sent at the wrong time");
    }
    /// Closes the connection. Drops the sound that hasn't been recognised yet.
    void End() {
        m_ended = true;
        // Don't wait for the connection to close before the recogniser is released: if the client has lost
        // the network, that takes many minutes.
        m_slot = nullptr;
        m_socket.Close();
    }

private:
    /// The place for this speech's recogniser. It's empty until `LiveThread` has found a free one, and stays
    /// empty if all are in use. Only that thread may use `recogniser`.
    struct Slot {
        std::shared_ptr<speech::Recogniser> recogniser;
    };
    /// The text to send to the client after a step of the recognition; std::nullopt if there is nothing new.
    using OptionalText = std::optional<speech::Recogniser::LiveText>;

    /// Gets a recogniser, which may take a while. Sound that arrives until then waits (see RunInOrder()).
    void Start(const Json& data) {
        const bool isKnownFormat = data.is_object() && data.value("format", Json()) == "pcm" &&
                                   data.value("sample", Json()) == speech::Rate;
        if (!isKnownFormat) return Fail("the sound must be PCM with 16000 samples per second");

        EndAfterSilence();
        m_slot = std::make_shared<Slot>();
        const auto prepare = [slot = m_slot, pool = m_recognition.recognisers,
                              likelySentences = m_recognition.assistant.Questions()]() -> OptionalText {
            slot->recogniser = pool->Acquire();
            slot->recogniser->Expect(likelySentences);
            return std::nullopt;
        };
        RunInOrder(prepare);
    }

    /// Recognises the next part of the speech on another thread. Refuses it if too much sound is waiting.
    void RecogniseSound(const std::string& bytes) {
        if (!m_slot) return Fail("sound came before START");
        ++m_soundMessageCount;  // shows EndAfterSilence() that sound still arrives
        m_waitingBytes += bytes.size();
        if (m_waitingBytes > LongestRecording)
            return Fail("the sound arrives faster than it can be recognised");

        auto recognise = [slot = m_slot, samples = speech::FromBytes(bytes)] {
            // If all recognisers are in use, there is none here, and the client is about to get an error.
            return slot->recogniser ? slot->recogniser->RecogniseNext(samples) : OptionalText();
        };
        const auto onRecognised = [this, size = bytes.size()] { m_waitingBytes -= size; };
        RunInOrder(std::move(recognise), onRecognised);
    }

    /// Ends the dictation when no sound has arrived for a while, even if the connection is still open. The
    /// client may have lost the network, and all users share a few recognisers.
    void EndAfterSilence() {
        const auto check = [weak = weak_from_this(), earlierCount = m_soundMessageCount] {
            const auto self = weak.lock();
            if (!self || self->m_ended || self->m_isFinishing) return;
            const bool isSilent = self->m_soundMessageCount == earlierCount;
            if (isSilent)
                self->Fail("no sound has arrived for 30 seconds");
            else
                self->EndAfterSilence();
        };
        m_server.After(std::chrono::seconds(30), check);
    }

    /// Recognises the rest of the sound, then closes the connection.
    void Finish() {
        m_isFinishing = true;  // from now on, silence is no error (see EndAfterSilence())
        const auto finish = [slot = m_slot] {
            // If all recognisers are in use, there is none here, and the client is about to get an error.
            return slot->recogniser ? slot->recogniser->Finish() : OptionalText();
        };
        RunInOrder(finish, [this] { End(); });
    }

    /// Runs one step of the recognition on `LiveThread`, after the earlier steps. Then, on the server's
    /// thread, sends the text that `step` has returned, if there is any, and calls `then`.
    void RunInOrder(
        std::function<OptionalText()> step, std::function<void()> then = [] {}) {
        const auto runStepUnlessEnded = [self = shared_from_this(), step = std::move(step)] {
            return self->m_ended ? OptionalText() : step();
        };
        // `result` is null if `step` has thrown an exception.
        auto onStepDone = [self = shared_from_this(),
                           then = std::move(then)](const std::optional<OptionalText>& result) {
            if (self->m_ended) return;
            if (!result) return self->Fail("the speech recognition has failed");
            const OptionalText& text = *result;
            if (text) self->SendText(*text);
            then();
        };
        m_server.RunInBackground(LiveThread, runStepUnlessEnded, std::move(onStepDone));
    }

    /// Sends a sentence, or what was recognised of it so far.
    void SendText(const speech::Recogniser::LiveText& liveText) {
        // Clients join the sentences without a space, so start each one but the first with a space. Don't add
        // one before digits, because users may pause in the middle of a number.
        const bool needsSpace = m_hasSentSentence && !liveText.text.empty() &&
                                !std::isdigit(static_cast<unsigned char>(liveText.text[0]));
        const Json result = {{"type", liveText.finished ? "FIN_TEXT" : "MID_TEXT"},
                             {"err_no", 0},
                             {"result", (needsSpace ? " " : "") + liveText.text}};
        m_socket.SendText(result.dump());
        if (liveText.finished && !liveText.text.empty()) m_hasSentSentence = true;
    }

    /// Sends an error, then closes the connection.
    void Fail(const char* reason) {
        m_socket.SendText(
            Json{{"type", "FIN_TEXT"}, {"err_no", 4000}, {"err_msg", reason}, {"result", ""}}.dump());
        End();
    }

    const LocalServer& m_server;
    Recognition& m_recognition;
    Socket m_socket;
    /// Null before START and after End().
    std::shared_ptr<Slot> m_slot;
    std::atomic<bool> m_ended = false;
    /// `m_hasSentSentence`: whether the client has got at least one finished sentence. `m_isFinishing`:
    /// whether the client has sent FINISH.
    bool m_hasSentSentence = false, m_isFinishing = false;
    /// `m_waitingBytes`: size of the sound that hasn't been recognised yet. `m_soundMessageCount`: number of
    /// messages with sound so far.
    size_t m_waitingBytes = 0, m_soundMessageCount = 0;
};

/// Adds a route for signed requests with a JSON body, which is passed to `handler`.
void AddSpeechRoute(LocalServer& server, const std::string& path,
                    const std::function<void(const Json& body, const Reply& reply)>& handler) {
    const auto onPost = [handler](const Request& request, Reply reply) {
        if (request.Header("Response-Type") != "sync")
            return Send(reply, speech::Failure("err4000", "only the response type \"sync\" is supported"));
        speech::Respond(request.body, reply, [&](const Json& body) { handler(body, reply); });
    };
    server.Route("POST", "/meta/open/api/capability/v1/task" + path, RequireSignature(server, onPost));
}

}  // namespace

/// Adds the routes of the speech service: text to speech, recognition of recordings, and recognition while
/// the user is still speaking. The voices speak Chinese and English, and the Chinese one also reads English
/// words in a Chinese text. Recognition works for English only.
void AddSpeech(LocalServer& server) {
    const auto speak = [&server](const Json& body, const Reply& reply) { SendSpeech(server, body, reply); };
    AddSpeechRoute(server, "/text2audio/submit", speak);

    const auto recognition = std::make_shared<Recognition>(server.Options());
    const auto recognise = [&server, recognition](const Json& body, const Reply& reply) {
        Recognise(server, *recognition, body, reply);
    };
    AddSpeechRoute(server, "/standard/asr/submit", recognise);

    const auto startDictation = [&server, recognition](const Request& request, Socket socket) {
        if (!IsValidSignature(request.Header("X-Qor-Signature"), TextToSign(request), server.Options())) {
            constexpr int PolicyViolation = 1008;
            socket.Close(PolicyViolation, "the signature is missing or wrong");
            return;
        }
        const auto dictation = std::make_shared<Dictation>(server, *recognition, socket);
        socket.OnMessage(
            [dictation](const std::string& message, bool binary) { dictation->Receive(message, binary); });
        socket.OnClose([dictation](int, const std::string&) { dictation->End(); });
    };
    server.OnSocket("/meta/open/ws/capability/v1/task/realtime/asr/submit", startDictation);
}

}  // namespace outside
