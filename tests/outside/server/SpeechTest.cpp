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
#include <cstring>
#include <deque>
#include <fstream>
#include <thread>

namespace outside {

namespace {

namespace beast = boost::beast;
using boost::asio::ip::tcp;
using nlohmann::ordered_json;
using namespace std::chrono_literals;

const std::string Talk = "/meta/client/api/ai/v1/smart/chat/text_to_text/assemble";
const std::string Picture = "/meta/client/api/ai/v1/smart/chat/text_to_img/task/info";
const std::string Say = "/meta/open/api/capability/v1/task/text2audio/submit";
const std::string Hear = "/meta/open/api/capability/v1/task/standard/asr/submit";
const std::string Dictate = "/meta/open/ws/capability/v1/task/realtime/asr/submit";

/// A client's WebSocket connection to the server.
class Line {
public:
    Line(uint16_t port, const std::string& path, const std::string& signature = "") : m_stream(m_context) {
        m_stream.next_layer().connect({boost::asio::ip::address_v4::loopback(), port});
        m_stream.set_option(beast::websocket::stream_base::decorator(
            [&](auto& request) { request.set("X-Qor-Signature", signature); }));
        m_stream.handshake("127.0.0.1:" + std::to_string(port), path);
    }

    void Send(const std::string& message, bool binary = false) {
        m_stream.binary(binary);
        m_stream.write(boost::asio::buffer(message));
    }
    /// Returns the next message, or null if the server has closed the connection.
    ordered_json Next() {
        beast::flat_buffer buffer;
        beast::error_code error;
        m_stream.read(buffer, error);
        return error ? ordered_json() : ordered_json::parse(beast::buffers_to_string(buffer.data()));
    }
    int Reason() const { return m_stream.reason().code; }

private:
    boost::asio::io_context m_context;
    beast::websocket::stream<tcp::socket> m_stream;
};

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
    Response Call(const std::string& target, const ordered_json& body = nullptr) {
        const std::string signature = SignatureFor(body.is_null() ? "GET" : "POST", target);
        return Fetch(server.Url(target), {.headers = {"X-Qor-Signature: " + signature, "Response-Type: sync"},
                                          .body = body.is_null() ? "" : body.dump()});
    }
    /// Returns the response's data or, if the request has failed, the error code.
    ordered_json Ask(const std::string& target, const ordered_json& body = nullptr) {
        const ordered_json answer = ordered_json::parse(Call(target, body).body);
        return answer.at("error_code") == "suc0000" ? answer.at("data") : answer.at("error_code");
    }
    ordered_json Question(const std::string& text) {
        return {{"content", text},
                {"skill_id", server.Options().smartChatSkillId},
                {"extra", ordered_json::object()},
                {"slu_tags", ordered_json::array()}};
    }
    static ordered_json Text(const std::string& text, const std::string& format, int voice = 0) {
        return {{"text", text}, {"voice", voice}, {"format", format},
                {"speed", 5},   {"pitch", 5},     {"volume", 5}};
    }
    std::string Speak(const std::string& text, int voice = 0) {
        return FromBase64(Ask(Say, Text(text, "pcm-16k", voice)).at("audio").get<std::string>()).value();
    }
    static ordered_json Recording(const std::string& sound) {
        return {{"format", "pcm"}, {"rate", 16000}, {"len", sound.size()}, {"speech", ToBase64(sound)}};
    }

    LocalServer server;
};

}  // namespace

TEST_F(SpeechTest, TheAssistantAnswersInTheLanguageOfTheQuestionAndDraws) {
    const std::string task = Ask(Talk, Question("请画一张喷泉")).at("task_id");
    EXPECT_EQ(Ask(Picture + "?task_id=" + task).at("task_status"), "inProcess");
    EXPECT_EQ(Ask(Picture + "?task_id=other"), "err4004");

    const ordered_json chinese = Ask(Talk, Question("喷泉在哪里？"));
    EXPECT_THAT(chinese.at("answer"), testing::StartsWith("喷泉在那边"));
    EXPECT_EQ(chinese.at("intents").dump(),
              R"([{"intent_name":"NAV","slots":[{"slot_name":"user_nav_target",)"
              R"("slot_values":[{"normalized_word":"0 1.5 3"}]}]}])");
    const ordered_json english = Ask(Talk, Question("Excuse me, where's the FOUNTAIN"));
    EXPECT_THAT(english.at("answer"), testing::StartsWith("The fountain is right there"));
    EXPECT_EQ(Ask(Talk, Question("量子力学")).at("answer"), "");
    for (const auto& [space, answer] : {std::pair{101, "你在欧斯楚的广场"}, {102, "你在黄昏花园"}}) {
        ordered_json where = Question("这里是哪里？");
        where["extra"]["space"] = space;
        EXPECT_THAT(Ask(Talk, where).at("answer"), testing::StartsWith(answer));
    }

    const std::string stream = Call(Talk + "/stream", Question("喷泉在哪里？")).body;
    std::string whole;
    ordered_json last;
    for (size_t at = 0; (at = stream.find("data:", at)) != stream.npos; ++at) {
        last = ordered_json::parse(stream.substr(at + 5, stream.find("\n\n", at) - at - 5)).at("data");
        whole += last.at("answer");
    }
    EXPECT_EQ(chinese.at("answer"), whole);
    EXPECT_EQ(last.at("intents"), chinese.at("intents"));

    ordered_json other = Question("你好");
    other["skill_id"] = "x";
    EXPECT_EQ(Ask(Talk, other), "err4004");
    EXPECT_EQ(Ask(Talk, {{"content", 5}}), "err4000");
    // In the business back end, the assistant answers only users who are signed in.
    EXPECT_EQ(Call("/ostrel/api/v2/vr/client/ai/smart/chat/text_to_text/assemble", Question("你好")).status,
              401);

    ordered_json drawn = ordered_json::object();
    for (int i = 0; i < 100 && drawn.value("task_status", "") != "success"; ++i) {
        std::this_thread::sleep_for(50ms);
        drawn = Ask(Picture + "?task_id=" + task);
    }
    EXPECT_THAT(Fetch(drawn.at("img_url")).body, testing::StartsWith("\xFF\xD8\xFF"));
}

TEST_F(SpeechTest, SheKnowsWhereSheIsAskedAndNothingOfTheWideWorld) {
    constexpr uint64_t Square = 101, Theatre = 103;
    speech::Assistant assistant(server.Options());
    for (const auto& [space, question, answer] :
         {std::tuple{Square, "Where can I find cups?", "The pottery stall"},
          {Square, "Who won the world cup in 2002?", ""},
          {Square, "How do I make a cake?", ""},
          {Square, "哪部电影得了奥斯卡？", ""},
          {Square, "怎么买股票？", ""},
          {Square, "我在哪儿", "你在欧斯楚的广场上"},
          {Square, "How do I leave?", "Open the menu."},
          {Theatre, "How do I leave?", "Press the first"},
          {Theatre, "Can I go back now?", "Press the first"},
          {Theatre, "怎么出去", "点一下屏幕下面的回广场"},
          {Theatre, "怎么退出登录", "打开菜单"},
          {Theatre, "Where am I?", "You are in the lakeside theatre."},
          {Square, "怎么静音", "麦克风按钮"},
          {Square, "How do I mute someone?", "Tap the person"},
          {Square, "How do I turn the music down?", "Open the menu, and there the sound"},
          {Square, "How do I write to my friend?", "Tap somebody, then press the"},
          {Square, "How do I call a friend?", "Tap somebody, then press the phone."}}) {
        const std::string text = assistant.Ask(question, space).text;
        EXPECT_EQ(text.substr(0, *answer ? std::strlen(answer) : text.npos), answer) << question;
    }
}

TEST_F(SpeechTest, WhatTheEnglishVoiceAsksIsWrittenDownAsItStands) {
    for (const auto& [said, written] : {std::pair{"Where is the fountain?", "Where is the fountain?"},
                                        {"four seven two nine one five", "472915"},
                                        {"Thank you for your help", "thank you for your help"}}) {
        const std::string sound = Speak(said), silence(6400, '\0');
        EXPECT_GT(std::ranges::max(speech::FromBytes(sound.substr(0, 3200))), 1000) << "within 0.1 s";
        EXPECT_EQ(Ask(Hear, Recording(silence + sound)).at("result"), written);
    }
    EXPECT_EQ(Ask(Hear, Recording(std::string(32000, '\0'))).at("result"), "");
    // Four seconds of continuous talk, starting in the middle of a sentence. The recogniser must not take the
    // words for a long number.
    std::ifstream file(TEST_DATA "/../../client/voice/talk.wav", std::ios::binary);
    const std::string talk = std::string(std::istreambuf_iterator<char>(file), {}).substr(44);
    const std::string heard = Ask(Hear, Recording((talk + talk).substr(48000, 128000))).at("result");
    EXPECT_THAT(heard, testing::HasSubstr("hello there"));

    ordered_json damaged = Recording("1234");
    damaged["speech"] = "*";
    ordered_json short_ = Recording("1234");
    short_["len"] = 6;
    for (const ordered_json& body : {damaged, short_, ordered_json{{"format", "pcm"}}})
        EXPECT_EQ(Ask(Hear, body), "err4000");
    EXPECT_EQ(Ask(Say, Text("hello", "mp3")), "err4003");
    for (const std::string& path : {Talk, Picture, Say, Hear})
        EXPECT_EQ(Fetch(server.Url(path), {.method = path == Picture ? "GET" : "POST"}).status, 403) << path;
}

TEST_F(SpeechTest, ALongRecordingKeepsNobodyElseWaiting) {
    const std::string piece = Speak("Sit down at one of the tables in front of the tea house.");
    std::string sound;
    while (sound.size() < 20 * 32000) sound += piece;
    std::atomic<bool> understood = false;
    std::thread other([&] {
        // Ignore the result: on a busy machine, the request may time out before the recording is recognised.
        Call(Hear, Recording(sound));
        understood = true;
    });
    std::this_thread::sleep_for(200ms);
    Speak("Hello.");
    EXPECT_FALSE(understood);
    other.join();
}

TEST_F(SpeechTest, WordsAppearWhileSomebodySpeaks) {
    const uint16_t port = server.Options().port;
    Line stranger(port, Dictate, SignatureFor("GET", Say));
    EXPECT_TRUE(stranger.Next().is_null());
    EXPECT_EQ(stranger.Reason(), 1008);
    for (const char* nonsense :
         {"{", "7", R"({"type":"FINISH"})", R"({"type":"START","data":{"format":"mp3"}})"}) {
        Line confused(port, Dictate, SignatureFor("GET", Dictate));
        confused.Send(nonsense);
        EXPECT_NE(confused.Next().at("err_no"), 0) << nonsense;
        EXPECT_TRUE(confused.Next().is_null());
    }

    Line line(port, Dictate, SignatureFor("GET", Dictate));
    line.Send(R"({"type":"START","data":{"dev_pid":15372,"format":"pcm","sample":16000}})");
    std::string sound =
        Speak("Where is the town hall?") + std::string(32000, '\0') + Speak("seven two five", 106);
    sound.resize((sound.size() + 5119) / 5120 * 5120);
    for (size_t at = 0; at < sound.size(); at += 5120) line.Send(sound.substr(at, 5120), true);
    line.Send(R"({"type":"FINISH"})");
    size_t partial = 0;
    std::vector<std::string> sentences;
    for (ordered_json heard; !(heard = line.Next()).is_null();) {
        EXPECT_EQ(heard.at("err_no"), 0);
        heard.at("type") == "MID_TEXT" ? void(++partial) : sentences.push_back(heard.at("result"));
    }
    EXPECT_GT(partial, 3u);
    EXPECT_THAT(sentences, testing::ElementsAre("Where is the town hall?", "725"));
    EXPECT_EQ(line.Reason(), 1000);
}

TEST_F(SpeechTest, TooManyVoicesAtOnceAreRefused) {
    std::deque<Line> lines;
    for (int i = 0; i < 5; ++i) {
        Line& line = lines.emplace_back(server.Options().port, Dictate, SignatureFor("GET", Dictate));
        line.Send(R"({"type":"START","data":{"format":"pcm","sample":16000}})");
        // The server refuses the fifth START message. This sound then already waits behind it.
        line.Send(std::string(5120, '\0'), true);
    }
    EXPECT_NE(lines.back().Next().at("err_no"), 0);

    // The first client leaves its connection open, but somebody else can speak now.
    lines.front().Send(R"({"type":"CANCEL"})");
    Line& next = lines.emplace_back(server.Options().port, Dictate, SignatureFor("GET", Dictate));
    next.Send(R"({"type":"START","data":{"format":"pcm","sample":16000}})");
    next.Send(R"({"type":"FINISH"})");
    for (ordered_json heard; !(heard = next.Next()).is_null();) EXPECT_EQ(heard.at("err_no"), 0);
}

TEST_F(SpeechTest, AFaceMovesWithTheSentenceAndEndsClosed) {
    const auto connect = [this](const std::string& key) {
        const ordered_json body = {{"appId", server.Options().lipSyncAppId}, {"appKey", key}};
        return ordered_json{{"action", "CONNECT"}, {"body", body.dump()}}.dump();
    };
    const auto render = [](const std::string& text) {
        return ordered_json{{"action", "TEXT_RENDER"},
                            {"body", ordered_json{{"text", text}, {"per", 4117}}.dump()}}
            .dump();
    };
    const uint16_t port = server.Options().port;
    Line stranger(port, "/digitalhuman-ws");
    stranger.Send(connect("guessed"));
    EXPECT_NE(stranger.Next().at("message"), "success");
    stranger.Send(render("你好"));
    EXPECT_TRUE(stranger.Next().is_null());

    Line line(port, "/digitalhuman-ws");
    line.Send(connect(server.Options().lipSyncAppKey));
    EXPECT_EQ(line.Next().at("message"), "success");
    for (const char* nonsense :
         {"{", "[]", R"({"action":"TEXT_RENDER"})", R"({"action":"TEXT_RENDER","body":"{"})"}) {
        line.Send(nonsense);
        EXPECT_EQ(line.Next().at("action"), "ERROR") << nonsense;
    }
    line.Send(R"({"requestId":"12313231131","action":"HEART_BEAT"})");
    for (const char* text : {"爸爸，你好！", "Mama, hello!"}) {
        line.Send(render(text));
        EXPECT_EQ(ordered_json::parse(line.Next().at("body").get<std::string>()).at("content"), text);
        double widest = 0, pressed = 0;
        size_t count = 0, size = 0, sound = 0;
        ordered_json body;
        do {
            body = ordered_json::parse(line.Next().at("body").get<std::string>());
            EXPECT_EQ(body.at("initial"), count == 0);
            const ordered_json& agent = body.at("frame").at("animation").at("agent");
            widest = std::max(widest, agent.at("values").at("jawOpen").get<double>());
            pressed = std::max(pressed, agent.at("values").at("mouthPressLeft").get<double>());
            sound += FromBase64(agent.at("audio").get<std::string>()).value().size() - 44;
            size = body.at("frame_size");
            ++count;
        } while (!body.at("last"));
        EXPECT_EQ(count, size);
        EXPECT_EQ(sound, 1280 * count) << "each has 40 ms";
        EXPECT_GT(widest, 0.5);
        EXPECT_GT(pressed, 0.4);
        for (const auto& [name, weight] : body["frame"]["animation"]["agent"]["values"].items())
            EXPECT_EQ(weight, 0) << name;
    }
    // The server is destroyed while it's still sending speech.
    line.Send(render("再见"));
}

}  // namespace outside
