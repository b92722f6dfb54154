#include "client/voice/chat/ASRHelper.h"
#include "engine/base/Crypto.h"
#include "tests/client/voice/chat/ChatTest.h"

namespace Telvo::Zuzi::QEL::test {

using outside::Reply;
using outside::Request;
using outside::Socket;

constexpr const char* TtsPath = "/meta/open/api/capability/v1/task/text2audio/submit";
constexpr const char* AsrPath = "/meta/open/api/capability/v1/task/standard/asr/submit";
constexpr const char* RealtimePath = "/meta/open/ws/capability/v1/task/realtime/asr/submit";

using Bytes = std::vector<uint8_t>;

class SpeechTest : public ChatTest {
protected:
    /// Makes the server return the requested text itself as the audio. Only the text "b" gets an error.
    void Speak() {
        server.Route("POST", TtsPath, [this](const Request& request, Reply reply) {
            EXPECT_EQ(request.Header("Response-Type"), "sync");
            bodies.push_back(request.body);
            const std::string text = engine::JsonData::Parse(request.body).At("text").AsText();
            reply.Send(text == "b" ? R"({"error_code":"err1","error_msg":"no"})"
                                   : R"({"error_code":"suc0000","data":{"audio":")" + engine::ToBase64(text) +
                                         R"("}})");
        });
    }
    Lines bodies;
};

/// Callers compare the error texts, so each kind of session must keep its own ones.
TEST_F(SpeechTest, SessionsSayWhatTheyRefuse) {
    const auto tts = Hear(Service().NewTtsSession());
    const auto speak = [&] { tts->Tts("", {}, 5, 5, 5, TtsFormat::WAV, true); };
    tts->Stop();
    speak();
    tts->Start();
    tts->Start();
    speak();
    tts->CancelTts();
    tts->Stop();
    tts->Stop();
    speak();
    tts->Start();
    EXPECT_EQ(heard, (Lines{"error : Tts failed, not stopped", "-1 ", "error : Tts failed, already stopped",
                            "error : Start failed, already stopped"}));
    heard.clear();

    const auto asr = Hear(Service().NewAsrStandardSession());
    asr->Asr({}, 0);
    asr->Start();
    asr->Asr(Bytes(4), 5);
    asr->Stop();
    asr->Start();
    const auto realtime = Hear(Service().NewAsrRealtimeSession());
    realtime->WriteAudioData({}, 0);
    realtime->FinishAudio();
    const auto chat = Hear(Service().NewSmartChatSession());
    chat->Start();
    EXPECT_EQ(heard,
              (Lines{"error : Asr failed, not started",
                     "error : Asr failed, the data is shorter than the given length",
                     "error : Started failed, already stopped", "error : WriteAudioData failed, not started",
                     "error : FinishAudio failed, not started", "error : Start failed, SkillId empty"}));
    for (const char* line :
         {"TtsSession has not started, ignore Stop", "TtsSession has already started, ignore Start",
          "TtsSession previous tts not running, ignore CancelTts",
          "TtsSession has already stopped, ignore Stop", "AsrStandardSession not started, ignore Asr",
          "SmartChatSession SkillId is empty, ignore Start"})
        EXPECT_THAT(log, testing::HasSubstr(line));
}

TEST_F(SpeechTest, ATextIsSpokenPieceByPiece) {
    Speak();
    const auto session = Hear(Service().NewTtsSession());
    session->Start();
    session->Tts("。", {}, 5, 5, 5, TtsFormat::WAV, true);
    session->Tts("a, a. ，b。 c\u3000！", TtsPronouncer::Voice106, 5, 6, 7, TtsFormat::PCM_16K, true);
    EXPECT_EQ(Heard(4), (Lines{"-1 ", "1 a, a.", "2 ", "-3 c"}));
    EXPECT_EQ(bodies[0], R"({"text":"a, a.","voice":106,"format":"pcm-16k","speed":5,"pitch":6,"volume":7})");
    session->Tts("a。a", {}, 5, 5, 5, TtsFormat(9), false);
    EXPECT_EQ(Heard(), Lines{"-1 a。a"});
    EXPECT_THAT(bodies.back(), testing::HasSubstr(R"("format":"")"));
}

TEST_F(SpeechTest, WhoeverIsToldMayStopOrAskInVain) {
    Speak();
    const auto session = Service().NewTtsSession();
    const auto speak = [&] { session->Tts("a。b。c", {}, 5, 5, 5, TtsFormat::WAV, true); };
    // This listener calls speak() again after each result, even after an error.
    session->OnResult() += [&](const auto&) { speak(); };
    Hear(session);
    session->Start();
    speak();
    const std::string refused = "error : Tts failed, previous not finished";
    EXPECT_EQ(Heard(6), (Lines{refused, "1 a", refused, "2 ", refused, "-3 c"}));
    session->OnResult() = [&](const auto& result) {
        heard.push_back(result.Data->Data);
        session->CancelTts();
    };
    speak();
    EXPECT_EQ(Heard(), Lines{"a"}) << "b and c are never told";
}

TEST_F(SpeechTest, ARecordingIsUnderstood) {
    const std::pair<const char*, const char*> cases[] = {
        {R"({"error_code":"suc0000","data":{"result":"four"}})", "four."},
        {R"({"error_code":"suc0000","data":{"result":""}})", "error : "},
        {R"({"error_code":"err2","error_msg":"deaf"})", "error err2: deaf"},
    };
    const auto session = Hear(Service().NewAsrStandardSession());
    session->Start();
    for (const auto& [body, result] : cases) {
        Answer(AsrPath, body);
        session->Asr(Bytes{1, 2, 3, 4}, 3);
        EXPECT_EQ(Heard(), Lines{result});
    }
    EXPECT_EQ(server.Requests().back().body, R"({"format":"pcm","rate":16000,"len":3,"speech":"AQID"})");
}

// ---- Recognition while the user speaks

class RealtimeTest : public SpeechTest {
protected:
    RealtimeTest() {
        server.OnSocket(RealtimePath, [this](const Request& opening, Socket socket) {
            EXPECT_NE(opening.Header("X-Qor-Signature"), "");
            socket.OnMessage([this, socket](const std::string& message, bool binary) {
                std::lock_guard lock(mutex);
                got.push_back(binary ? engine::ToText(message.size()) + message.back() : message);
                if (onMessage) onMessage(socket, message);
            });
        });
    }
    Lines Got() {
        std::lock_guard lock(mutex);
        return got;
    }
    std::shared_ptr<IAsrRealtimeSession> Start() {
        const auto session = Hear(Service().NewAsrRealtimeSession());
        session->SetLmId(1234);
        session->Start();
        return session;
    }

    std::mutex mutex;
    Lines got;
    std::function<void(const Socket& socket, const std::string& message)> onMessage;
};

TEST_F(RealtimeTest, TextGrowsWhileSomebodySpeaks) {
    onMessage = [](const Socket& socket, const std::string& message) {
        if (message.find("START") != message.npos) {
            for (const char* text : {R"({"type":"MID_TEXT","result":"ab"})",
                                     R"({"type":"FIN_TEXT","err_no":1,"result":"no"})", "nonsense",
                                     R"({"type":"FIN_TEXT","err_no":0,"result":"abc"})",
                                     R"({"type":"MID_TEXT","err_no":0,"result":"x"})"})
                socket.SendText(text);
        } else if (message.find("FINISH") != message.npos) {
            socket.Close();
        }
    };
    const auto session = Start();
    session->WriteAudioData(Bytes(5121, 'a'), 5121);
    EXPECT_EQ(Heard(3), (Lines{"ab", "abc.", "abcx"})) << "also what comes at once";
    session->FinishAudio();
    EXPECT_EQ(Heard(), Lines{"abcx end"});
    EXPECT_THAT(Got()[0], testing::HasSubstr(R"("dev_pid":15372,"lm_id":1234,"cuid":")"));
    EXPECT_THAT(std::vector(got.begin() + 1, got.end()),
                testing::ElementsAre("5120a", std::string("5120\0", 5), R"({"type":"FINISH"})"));
}

TEST_F(RealtimeTest, ThereIsAlwaysAnEnd) {
    onMessage = [](const Socket& socket, const std::string& message) {
        if (message.find("START") != message.npos)
            socket.SendText(R"({"type":"MID_TEXT","err_no":0,"result":"half"})");
    };
    auto session = Start();
    session->FinishAudio();
    EXPECT_EQ(Heard(2), (Lines{"half", "half end"})) << "the service never closes";
    session = Start();
    EXPECT_EQ(Heard(), Lines{"half"});
    session->Stop();
    EXPECT_TRUE(AwaitLong([&] { return Got().back() == R"({"type":"CANCEL"})"; }));
    EXPECT_EQ(heard, Lines{});
    server.AddFault(RealtimePath, {.status = 500});
    session = Start();
    EXPECT_THAT(Heard(2), testing::ElementsAre(testing::StartsWith("error : "), ". end"))
        << "there was no line";
}

// ---- Push to talk

/// A microphone whose samples all have the same level, which tests can change.
struct Speaker : engine::MicrophoneDevice {
    std::string Name() const override { return "Speaker"; }
    bool Begin(int) override { return isOpen = true; }
    void End() override { isOpen = false; }
    void Read(double seconds, std::vector<float>& samples) override {
        samples.insert(samples.end(), static_cast<size_t>(seconds * 48000 + 0.5), level);
    }
    float level = 0;
    bool isOpen = false;
};

class ASRHelperTest : public SpeechTest {
protected:
    ASRHelperTest() {
        app.AddStep(engine::FrameMoment::Devices,
                    [this] { engine::Microphone::Update(app.clock.UnscaledFrameTime()); });
        engine::Microphone::SetDevices({speaker});
        Answer(AsrPath, R"({"error_code":"suc0000","data":{"result":"472915"}})");
    }
    ~ASRHelperTest() override { engine::Microphone::SetDevices({}); }

    void Record(const char* name) {
        MetaCore::ASRHelper::Instance()->ASRStartRecord(
            [this, name](bool ok, const std::string& message, const std::string& text) {
                heard.push_back(engine::Format("{0} {1} {2} {3}", name, ok, message, text));
            },
            3, 3, 0.5f);
    }
    /// Waits for the next request. Returns how many seconds of sound it contains.
    double Sent() {
        const size_t requests = server.Requests().size();
        EXPECT_TRUE(AwaitLong([&] { return server.Requests().size() > requests; }));
        return engine::JsonData::Parse(server.Requests().back().body).At("len").AsInt() / 32000.0;
    }

    std::shared_ptr<Speaker> speaker = std::make_shared<Speaker>();
};

TEST_F(ASRHelperTest, SilenceEndsARecording) {
    Record("silent");
    EXPECT_NEAR(Sent(), 3, 0.3) << "not the whole minute";
    EXPECT_EQ(Heard(), Lines{"silent True success. 472915"});
    EXPECT_THAT(log + serverLog, testing::Not(testing::HasSubstr("472915")));

    Record("speaks");
    speaker->level = 0.04f;
    for (int i = 0; i < 50; ++i) app.RunFrame(0.1);
    EXPECT_EQ(heard, Lines{});
    speaker->level = 0;
    EXPECT_NEAR(Sent(), 5.5, 0.3);
    Record("next");
    EXPECT_EQ(Heard(2), (Lines{"speaks True success. 472915", "next True success. 472915"}));
}

TEST_F(ASRHelperTest, AMicrophoneMayComeLater) {
    engine::Microphone::SetDevices({});
    Record("deaf");
    EXPECT_EQ(Heard(), Lines{"deaf False 录制的音频资源出错！ "});
    engine::Microphone::SetDevices({speaker});
    Record("hears");
    EXPECT_EQ(Heard(), Lines{"hears True success. 472915"});
}

TEST_F(ASRHelperTest, EveryRecordingIsAnswered) {
    speaker->level = 1;
    Record("replaced");
    Record("long");
    EXPECT_NEAR(Sent(), 60, 0.1) << "a full recording is understood too";
    EXPECT_EQ(Heard(), Lines{"long True success. 472915"});
    server.AddFault(AsrPath, {.silent = true});
    speaker->level = 0;
    Record("late");
    EXPECT_EQ(Heard(), Lines{"late False failure. "});
    engine::Microphone::SetDevices({});
    Record("deaf");
    EXPECT_EQ(Heard(), Lines{"deaf False 录制的音频资源出错！ "});
}

TEST_F(ASRHelperTest, WhoeverLeavesIsHeardNoMore) {
    speaker->level = 1;
    engine::SceneObject* window = engine::SceneObject::Create("Window");
    MetaCore::ASRHelper::Instance()->ASRStartRecord(
        {window, [](bool, const std::string&, const std::string&) {}}, 3, 3, 0.5f);
    app.RunFrame(0.1);
    EXPECT_TRUE(speaker->isOpen);
    window->Destroy();
    for (int i = 0; i < 5; ++i) app.RunFrame(0.1);
    EXPECT_FALSE(speaker->isOpen);
    EXPECT_TRUE(server.Requests().empty());
}

}  // namespace Telvo::Zuzi::QEL::test
