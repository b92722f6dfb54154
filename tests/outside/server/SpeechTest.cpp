#include "outside/server/Encoding.h"
#include "outside/server/Signature.h"
#include "outside/server/routes/Routes.h"
#include "outside/server/speech/Assistant.h"
#include "outside/server/speech/Samples.h"
#include "tests/outside/server/Fetch.h"

#include <gmock/gmock.h>
#include <boost/asio/connect.hpp>
#include <boost/asio/ip/tcp.hpp>
#include <boost/beast/core.hpp>
#include <boost/beast/websocket.hpp>
#include <nlohmann/json.hpp>

#include <algorithm>
#include <atomic>
#include <deque>
#include <fstream>
#include <thread>

namespace outside {

namespace {

namespace beast = boost::beast;
using boost::asio::ip::tcp;
using nlohmann::ordered_json;
using namespace std::chrono_literals;

// The paths of the services: questions to the assistant, the drawings that it makes for them, text to speech,
// recognition of a recording, and recognition while the user is still speaking.
const std::string ChatPath = "/meta/client/api/ai/v1/smart/chat/text_to_text/assemble";
const std::string DrawingPath = "/meta/client/api/ai/v1/smart/chat/text_to_img/task/info";
const std::string SpeakPath = "/meta/open/api/capability/v1/task/text2audio/submit";
const std::string RecognisePath = "/meta/open/api/capability/v1/task/standard/asr/submit";
const std::string DictatePath = "/meta/open/ws/capability/v1/task/realtime/asr/submit";

/// Error codes of these services.
const std::string UnreadableRequest = "err4000", UnsupportedSound = "err4003", UnknownSkillOrTask = "err4004";

/// The number with which clients ask for a man's voice.
constexpr int MaleVoice = 106;

/// Ids of the spaces in the world.
constexpr uint64_t SquareSpace = 101, GardenSpace = 102, TheatreSpace = 103;

/// The sound has 16000 samples per second, of two bytes each.
constexpr size_t BytesPerSecond = 32000;
/// While the user speaks, clients send the sound in pieces of 0.16 s. In bytes.
constexpr size_t PieceOfSound = 5120;

/// A client's WebSocket connection to the server.
class Line {
public:
    Line(uint16_t port, const std::string& path, const std::string& signature = "") : m_stream(m_context) {
        m_stream.next_layer().connect({boost::asio::ip::address_v4::loopback(), port});
        m_stream.set_option(beast::websocket::stream_base::decorator(
            [&](auto& request) { request.set("X-Qor-Signature", signature); }));
        m_stream.handshake("127.0.0.1:" + std::to_string(port), path);
    }

    void Send(const std::string& message) {
        m_stream.binary(false);
        m_stream.write(boost::asio::buffer(message));
    }
    void SendSound(const std::string& sound) {
        m_stream.binary(true);
        m_stream.write(boost::asio::buffer(sound));
    }
    /// Waits for the next message and returns it, or null if the server has closed the connection.
    ordered_json Receive() {
        beast::flat_buffer buffer;
        beast::error_code error;
        m_stream.read(buffer, error);
        return error ? ordered_json() : ordered_json::parse(beast::buffers_to_string(buffer.data()));
    }
    int CloseCode() const { return m_stream.reason().code; }

private:
    boost::asio::io_context m_context;
    beast::websocket::stream<tcp::socket> m_stream;
};

/// Fixture with a running server. It answers requests only with a signature, which the helpers add.
class SpeechTest : public testing::Test {
protected:
    SpeechTest() {
        AddRoutes(server);
        server.Start();
    }

    std::string SignatureFor(const std::string& method, const std::string& target) {
        Request request{.method = method, .target = target, .path = target.substr(0, target.find('?'))};
        request.headers = {{"Host", "127.0.0.1:" + std::to_string(server.Options().port)}};
        return Sign(TextToSign(request), server.Options());
    }
    /// Sends a signed request: POST with this body, or GET without one.
    Response SendSigned(const std::string& target, const ordered_json& body = nullptr) {
        const std::string signature = SignatureFor(body.is_null() ? "GET" : "POST", target);
        return Fetch(server.Url(target), {.headers = {"X-Qor-Signature: " + signature, "Response-Type: sync"},
                                          .body = body.is_null() ? "" : body.dump()});
    }
    /// Returns the response's data or, if the request has failed, the error code.
    ordered_json GetData(const std::string& target, const ordered_json& body = nullptr) {
        const ordered_json answer = ordered_json::parse(SendSigned(target, body).body);
        return answer.at("error_code") == "suc0000" ? answer.at("data") : answer.at("error_code");
    }

    // The next three functions return the bodies of requests for the services above.

    ordered_json QuestionBody(const std::string& text) {
        return {{"content", text},
                {"skill_id", server.Options().smartChatSkillId},
                {"extra", ordered_json::object()},
                {"slu_tags", ordered_json::array()}};
    }
    static ordered_json SpeakBody(const std::string& text, const std::string& format, int voice = 0) {
        return {{"text", text}, {"voice", voice}, {"format", format},
                {"speed", 5},   {"pitch", 5},     {"volume", 5}};
    }
    static ordered_json RecordingBody(const std::string& sound) {
        return {{"format", "pcm"}, {"rate", 16000}, {"len", sound.size()}, {"speech", ToBase64(sound)}};
    }

    /// Lets the server speak a text, and returns the sound. The voice is a woman's unless it's MaleVoice.
    std::string Synthesise(const std::string& text, int voice = 0) {
        const ordered_json data = GetData(SpeakPath, SpeakBody(text, "pcm-16k", voice));
        return FromBase64(data.at("audio").get<std::string>()).value();
    }
    /// Opens a signed connection for recognition while the user is still speaking.
    Line StartDictation() {
        return Line(server.Options().port, DictatePath, SignatureFor("GET", DictatePath));
    }

    LocalServer server;
};

}  // namespace

// --- The assistant. Its answers are in outside/server/answers/assistant.json.

TEST_F(SpeechTest, AssistantAnswersInTheLanguageOfTheQuestionAndShowsTheWay) {
    const ordered_json chinese = GetData(ChatPath, QuestionBody("喷泉在哪里？"));
    EXPECT_THAT(chinese.at("answer"), testing::StartsWith("喷泉在那边"));
    EXPECT_THAT(GetData(ChatPath, QuestionBody("Excuse me, where's the FOUNTAIN")).at("answer"),
                testing::StartsWith("The fountain is right there"));

    // The fountain is at 0, 1.5, 3.
    EXPECT_EQ(chinese.at("intents").dump(),
              R"([{"intent_name":"NAV","slots":[{"slot_name":"user_nav_target",)"
              R"("slot_values":[{"normalized_word":"0 1.5 3"}]}]}])");

    // The assistant knows nothing about quantum mechanics.
    EXPECT_EQ(GetData(ChatPath, QuestionBody("量子力学")).at("answer"), "");
}

TEST_F(SpeechTest, AssistantKnowsInWhichSpaceTheUserIs) {
    for (const auto& [space, answer] :
         {std::pair{SquareSpace, "你在欧斯楚的广场"}, {GardenSpace, "你在黄昏花园"}}) {
        ordered_json question = QuestionBody("这里是哪里？");  // "Where am I?"
        question["extra"]["space"] = space;
        EXPECT_THAT(GetData(ChatPath, question).at("answer"), testing::StartsWith(answer));
    }
}

TEST_F(SpeechTest, StreamedAnswerEqualsTheWholeAnswer) {
    const ordered_json question = QuestionBody("喷泉在哪里？");
    const ordered_json whole = GetData(ChatPath, question);

    // The stream consists of pieces like "data:{…}", each followed by an empty line.
    const std::string stream = SendSigned(ChatPath + "/stream", question).body;
    std::string joined;
    ordered_json lastPiece;
    for (size_t at = 0; (at = stream.find("data:", at)) != stream.npos; ++at) {
        const size_t begin = at + std::string("data:").size();
        lastPiece = ordered_json::parse(stream.substr(begin, stream.find("\n\n", at) - begin)).at("data");
        joined += lastPiece.at("answer");
    }

    EXPECT_EQ(whole.at("answer"), joined);
    EXPECT_EQ(lastPiece.at("intents"), whole.at("intents"));
}

TEST_F(SpeechTest, InvalidQuestionIsRefused) {
    ordered_json unknownSkill = QuestionBody("你好");
    unknownSkill["skill_id"] = "x";
    EXPECT_EQ(GetData(ChatPath, unknownSkill), UnknownSkillOrTask);

    const ordered_json numberAsQuestion = {{"content", 5}};
    EXPECT_EQ(GetData(ChatPath, numberAsQuestion), UnreadableRequest);
}

TEST_F(SpeechTest, AssistantOfTheBusinessBackEndNeedsASignedInUser) {
    // The request has a valid signature, but no user's cookie.
    const std::string path = "/ostrel/api/v2/vr/client/ai/smart/chat/text_to_text/assemble";
    EXPECT_EQ(SendSigned(path, QuestionBody("你好")).status, 401);
}

TEST_F(SpeechTest, AssistantDrawsAPictureOnRequest) {
    // "Please draw a fountain."
    const std::string task = GetData(ChatPath, QuestionBody("请画一张喷泉")).at("task_id");
    EXPECT_EQ(GetData(DrawingPath + "?task_id=" + task).at("task_status"), "inProcess");
    EXPECT_EQ(GetData(DrawingPath + "?task_id=other"), UnknownSkillOrTask);

    // Drawing takes 1.2 s. Wait for up to 5 s.
    ordered_json drawn = ordered_json::object();
    for (int i = 0; i < 100 && drawn.value("task_status", "") != "success"; ++i) {
        std::this_thread::sleep_for(50ms);
        drawn = GetData(DrawingPath + "?task_id=" + task);
    }
    const std::string beginningOfJpeg = "\xFF\xD8\xFF";
    EXPECT_THAT(Fetch(drawn.at("img_url")).body, testing::StartsWith(beginningOfJpeg));
}

TEST_F(SpeechTest, AssistantTellsSimilarQuestionsApart) {
    struct Case {
        uint64_t space;
        const char *question, *beginningOfAnswer;
    };
    constexpr const char* NoAnswer = "";
    const Case cases[] = {
        {SquareSpace, "Where can I find cups?", "The pottery stall"},
        {SquareSpace, "Who won the world cup in 2002?", NoAnswer},
        {SquareSpace, "How do I make a cake?", NoAnswer},
        // "Which film won an Oscar?", and "How do I buy shares?"
        {SquareSpace, "哪部电影得了奥斯卡？", NoAnswer},
        {SquareSpace, "怎么买股票？", NoAnswer},
        // "Where am I?"
        {SquareSpace, "我在哪儿", "你在欧斯楚的广场上"},
        {TheatreSpace, "Where am I?", "You are in the lakeside theatre."},
        // From the theatre, a button leads back to the square.
        {SquareSpace, "How do I leave?", "Open the menu."},
        {TheatreSpace, "How do I leave?", "Press the first"},
        {TheatreSpace, "Can I go back now?", "Press the first"},
        {TheatreSpace, "怎么出去", "点一下屏幕下面的回广场"},
        // "How do I sign out?"
        {TheatreSpace, "怎么退出登录", "打开菜单"},
        // "How do I mute?"
        {SquareSpace, "怎么静音", "麦克风按钮"},
        {SquareSpace, "How do I mute someone?", "Tap the person"},
        {SquareSpace, "How do I turn the music down?", "Open the menu, and there the sound"},
        {SquareSpace, "How do I write to my friend?", "Tap somebody, then press the"},
        {SquareSpace, "How do I call a friend?", "Tap somebody, then press the phone."},
    };
    speech::Assistant assistant(server.Options());
    for (const auto& [space, question, beginningOfAnswer] : cases) {
        const std::string answer = assistant.Ask(question, space).text;
        EXPECT_THAT(answer, testing::StartsWith(beginningOfAnswer)) << question;
        EXPECT_EQ(answer.empty(), beginningOfAnswer == std::string(NoAnswer)) << question;
    }
}

// --- Speech and recognition

TEST_F(SpeechTest, SpokenEnglishIsRecognisedAsItsText) {
    const std::string silence(BytesPerSecond, '\0');
    EXPECT_EQ(GetData(RecognisePath, RecordingBody(silence)).at("result"), "");

    for (const auto& [said, written] :
         {std::pair{"Where is the fountain?", "Where is the fountain?"},
          {"four seven two nine one five", "472915"},
          // Only questions that the assistant expects keep their capital letters.
          {"Thank you for your help", "thank you for your help"}}) {
        const std::string sound = Synthesise(said);
        EXPECT_GT(std::ranges::max(speech::FromBytes(sound.substr(0, BytesPerSecond / 10))), 1000)
            << "the voice must begin within 0.1 s: " << said;

        const std::string recording = silence.substr(0, BytesPerSecond / 5) + sound;
        EXPECT_EQ(GetData(RecognisePath, RecordingBody(recording)).at("result"), written);
    }

    // Four seconds of talk that begin in the middle of a sentence. The file is shorter, so it's repeated.
    std::ifstream file(TEST_DATA "/../../client/voice/talk.wav", std::ios::binary);
    constexpr size_t WavHeader = 44;
    const std::string talk = std::string(std::istreambuf_iterator<char>(file), {}).substr(WavHeader);
    const std::string part = (talk + talk).substr(3 * BytesPerSecond / 2, 4 * BytesPerSecond);
    EXPECT_THAT(GetData(RecognisePath, RecordingBody(part)).at("result").get<std::string>(),
                testing::HasSubstr("hello there"));
}

TEST_F(SpeechTest, InvalidSpeechRequestIsRefused) {
    ordered_json invalidBase64 = RecordingBody("1234");
    invalidBase64["speech"] = "*";
    ordered_json shorterThanItsLength = RecordingBody("1234");
    shorterThanItsLength["len"] = 6;
    const ordered_json withoutSound = {{"format", "pcm"}};
    for (const ordered_json& body : {invalidBase64, shorterThanItsLength, withoutSound})
        EXPECT_EQ(GetData(RecognisePath, body), UnreadableRequest) << body;

    const ordered_json unknownFormat = SpeakBody("hello", "mp3");
    EXPECT_EQ(GetData(SpeakPath, unknownFormat), UnsupportedSound);
}

TEST_F(SpeechTest, RequestWithoutSignatureIsRefused) {
    for (const std::string& path : {ChatPath, DrawingPath, SpeakPath, RecognisePath}) {
        const std::string method = path == DrawingPath ? "GET" : "POST";
        EXPECT_EQ(Fetch(server.Url(path), {.method = method}).status, 403) << path;
    }
}

TEST_F(SpeechTest, LongRecordingDoesNotDelayOtherRequests) {
    const std::string sentence = Synthesise("Sit down at one of the tables in front of the tea house.");
    std::string longRecording;
    while (longRecording.size() < 20 * BytesPerSecond) longRecording += sentence;

    std::atomic<bool> isRecognised = false;
    std::thread other([&] {
        // Ignore the result: on a busy machine, the request may time out.
        SendSigned(RecognisePath, RecordingBody(longRecording));
        isRecognised = true;
    });
    std::this_thread::sleep_for(200ms);
    Synthesise("Hello.");

    EXPECT_FALSE(isRecognised);
    other.join();
}

// --- Recognition while the user is still speaking

TEST_F(SpeechTest, DictationWithWrongSignatureIsClosed) {
    // The signature is for another path.
    Line line(server.Options().port, DictatePath, SignatureFor("GET", SpeakPath));
    EXPECT_TRUE(line.Receive().is_null());
    constexpr int PolicyViolation = 1008;
    EXPECT_EQ(line.CloseCode(), PolicyViolation);
}

TEST_F(SpeechTest, DictationEndsWithAnErrorAfterAnInvalidMessage) {
    const std::pair<const char*, const char*> cases[] = {
        {"invalid JSON", "{"},
        {"not an object", "7"},
        {"FINISH before START", R"({"type":"FINISH"})"},
        {"unknown format", R"({"type":"START","data":{"format":"mp3"}})"},
    };
    for (const auto& [name, message] : cases) {
        Line line = StartDictation();
        line.Send(message);
        EXPECT_NE(line.Receive().at("err_no"), 0) << name;
        EXPECT_TRUE(line.Receive().is_null()) << name;
    }
}

TEST_F(SpeechTest, DictationSendsTextWhileTheUserSpeaks) {
    // A woman's question, a pause of one second, and a man's digits.
    const std::string pause(BytesPerSecond, '\0');
    std::string sound =
        Synthesise("Where is the town hall?") + pause + Synthesise("seven two five", MaleVoice);

    // Send the sound in pieces, and fill the last one with silence.
    sound.resize((sound.size() + PieceOfSound - 1) / PieceOfSound * PieceOfSound);
    Line line = StartDictation();
    line.Send(R"({"type":"START","data":{"format":"pcm","sample":16000}})");
    for (size_t at = 0; at < sound.size(); at += PieceOfSound) line.SendSound(sound.substr(at, PieceOfSound));
    line.Send(R"({"type":"FINISH"})");

    // MID_TEXT is what was recognised so far of a sentence, and FIN_TEXT is a whole sentence.
    size_t partialTexts = 0;
    std::vector<std::string> sentences;
    for (ordered_json heard; !(heard = line.Receive()).is_null();) {
        EXPECT_EQ(heard.at("err_no"), 0);
        if (heard.at("type") == "MID_TEXT")
            ++partialTexts;
        else
            sentences.push_back(heard.at("result"));
    }
    EXPECT_GT(partialTexts, 3u);
    EXPECT_THAT(sentences, testing::ElementsAre("Where is the town hall?", "725"));
    constexpr int NormalClosure = 1000;
    EXPECT_EQ(line.CloseCode(), NormalClosure);
}

TEST_F(SpeechTest, FifthDictationIsRefusedUntilAnotherEnds) {
    std::deque<Line> lines;
    const auto startDictation = [&]() -> Line& {
        Line& line = lines.emplace_back(server.Options().port, DictatePath, SignatureFor("GET", DictatePath));
        line.Send(R"({"type":"START","data":{"format":"pcm","sample":16000}})");
        return line;
    };
    // Each client sends sound without waiting for the server's answer to START.
    for (int i = 0; i < 5; ++i) startDictation().SendSound(std::string(PieceOfSound, '\0'));
    EXPECT_NE(lines.back().Receive().at("err_no"), 0);

    // The first client leaves its connection open, but somebody else can speak now.
    lines.front().Send(R"({"type":"CANCEL"})");
    Line& next = startDictation();
    next.Send(R"({"type":"FINISH"})");
    for (ordered_json heard; !(heard = next.Receive()).is_null();) EXPECT_EQ(heard.at("err_no"), 0);
}

// --- Speech with the movements of a face

namespace {

/// Fixture for the service that returns a sentence as frames of 40 ms. Each has a piece of the sound, and the
/// face's position as weights from 0 to 1.
class FaceTest : public SpeechTest {
protected:
    /// Returns the message with which a client has to begin.
    std::string ConnectMessage(const std::string& key) const {
        const ordered_json body = {{"appId", server.Options().lipSyncAppId}, {"appKey", key}};
        return ordered_json{{"action", "CONNECT"}, {"body", body.dump()}}.dump();
    }
    /// Returns the message that requests a sentence. Voice 4117 is a woman's.
    static std::string SentenceMessage(const std::string& text) {
        const ordered_json body = {{"text", text}, {"per", 4117}};
        return ordered_json{{"action", "TEXT_RENDER"}, {"body", body.dump()}}.dump();
    }
    /// Sends the right key, and expects that the server accepts it.
    void SignIn(Line& line) const {
        line.Send(ConnectMessage(server.Options().lipSyncAppKey));
        EXPECT_EQ(line.Receive().at("message"), "success");
    }
    /// Returns the body of the next message. It's JSON in a string.
    static ordered_json ReceiveBody(Line& line) {
        return ordered_json::parse(line.Receive().at("body").get<std::string>());
    }
};

}  // namespace

TEST_F(FaceTest, ClientWithWrongKeyIsDisconnected) {
    Line line(server.Options().port, "/digitalhuman-ws");
    line.Send(ConnectMessage(/*key=*/"guessed"));
    EXPECT_NE(line.Receive().at("message"), "success");

    line.Send(SentenceMessage("你好"));
    EXPECT_TRUE(line.Receive().is_null()) << "the server must close the connection";
}

TEST_F(FaceTest, InvalidMessageReturnsAnErrorAndKeepsTheConnection) {
    Line line(server.Options().port, "/digitalhuman-ws");
    SignIn(line);
    for (const char* message :
         {"{", "[]", R"({"action":"TEXT_RENDER"})", R"({"action":"TEXT_RENDER","body":"{"})"}) {
        line.Send(message);
        EXPECT_EQ(line.Receive().at("action"), "ERROR") << message;
    }

    line.Send(SentenceMessage("你好"));
    EXPECT_EQ(ReceiveBody(line).at("content"), "你好");
}

TEST_F(FaceTest, MouthMovesWithTheSentenceAndCloses) {
    Line line(server.Options().port, "/digitalhuman-ws");
    SignIn(line);
    line.Send(R"({"action":"HEART_BEAT"})");  // gets no answer

    // In both sentences, the mouth opens wide for "a", and the lips meet for "b" or "m".
    for (const char* text : {"爸爸，你好！", "Mama, hello!"}) {
        SCOPED_TRACE(text);
        line.Send(SentenceMessage(text));
        EXPECT_EQ(ReceiveBody(line).at("content"), text);

        double widestJaw = 0, strongestPress = 0;
        size_t frames = 0, announcedFrames = 0, soundBytes = 0;
        ordered_json body;
        do {
            body = ReceiveBody(line);
            const bool isFirst = frames == 0;
            EXPECT_EQ(body.at("initial"), isFirst);
            const ordered_json& agent = body.at("frame").at("animation").at("agent");
            widestJaw = std::max(widestJaw, agent.at("values").at("jawOpen").get<double>());
            strongestPress = std::max(strongestPress, agent.at("values").at("mouthPressLeft").get<double>());
            constexpr size_t WavHeader = 44;
            soundBytes += FromBase64(agent.at("audio").get<std::string>()).value().size() - WavHeader;
            announcedFrames = body.at("frame_size");
            ++frames;
        } while (!body.at("last"));

        EXPECT_EQ(frames, announcedFrames);
        constexpr size_t BytesIn40Milliseconds = 1280;
        EXPECT_EQ(soundBytes, BytesIn40Milliseconds * frames);
        EXPECT_GT(widestJaw, 0.5);
        EXPECT_GT(strongestPress, 0.4);
        // In the last frame, the face is at rest.
        for (const auto& [name, weight] : body["frame"]["animation"]["agent"]["values"].items())
            EXPECT_EQ(weight, 0) << name;
    }

    // Now the fixture destroys the server while it speaks.
    line.Send(SentenceMessage("再见"));
}

}  // namespace outside
