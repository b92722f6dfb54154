#include "client/voice/chat/ASRHelper.h"
#include "client/voice/chat/TtsHandler.h"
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

/// Fixture for speech synthesis and recognition. The log must tell what a session refuses. Callers compare
/// the error texts, so each kind of session must keep its own ones.
class SpeechTest : public ChatTest {
protected:
    /// Makes the server return the requested text itself as the audio. Only the text "fail" gets an error.
    void AnswerWithTheTextAsSound() {
        server.Route("POST", TtsPath, [this](const Request& request, Reply reply) {
            EXPECT_EQ(request.Header("Response-Type"), "sync");
            bodies.push_back(request.body);
            const std::string text = engine::JsonData::Parse(request.body).At("text").AsText();
            reply.Send(text == "fail" ? R"({"error_code":"err1","error_msg":"no"})"
                                      : R"({"error_code":"suc0000","data":{"audio":")" +
                                            engine::ToBase64(text) + R"("}})");
        });
    }
    /// Requests the sound of a text as a stream, in pieces.
    static void Speak(ITtsSession& session, const std::string& text) {
        session.Tts(text, {}, /*speed=*/5, /*pitch=*/5, /*volume=*/5, TtsFormat::WAV, /*streaming=*/true);
    }
    static void SpeakWithoutStream(ITtsSession& session, const std::string& text) {
        session.Tts(text, {}, /*speed=*/5, /*pitch=*/5, /*volume=*/5, TtsFormat::WAV, /*streaming=*/false);
    }

    /// The bodies of all requests for speech synthesis.
    Lines bodies;
};

TEST_F(SpeechTest, SynthesisRefusesCallsThatDoNotFitItsState) {
    const auto session = CollectResults(Service().NewTtsSession());
    session->Stop();
    Speak(*session, "hi");
    EXPECT_EQ(std::exchange(results, {}), Lines{"error: Tts failed, not stopped"});
    EXPECT_THAT(log, testing::HasSubstr("TtsSession has not started, ignore Stop"));

    session->Start();
    session->Start();
    session->CancelTts();
    EXPECT_THAT(log, testing::HasSubstr("TtsSession has already started, ignore Start"));
    EXPECT_THAT(log, testing::HasSubstr("TtsSession previous tts not running, ignore CancelTts"));

    session->Stop();
    session->Stop();
    Speak(*session, "hi");
    session->Start();
    EXPECT_EQ(results, (Lines{"error: Tts failed, already stopped", "error: Start failed, already stopped"}));
    EXPECT_THAT(log, testing::HasSubstr("TtsSession has already stopped, ignore Stop"));
}

TEST_F(SpeechTest, RecognitionRefusesCallsBeforeTheStartAndAfterTheStop) {
    const auto recording = CollectResults(Service().NewAsrStandardSession());
    recording->Asr({}, /*len=*/0);
    EXPECT_EQ(std::exchange(results, {}), Lines{"error: Asr failed, not started"});
    EXPECT_THAT(log, testing::HasSubstr("AsrStandardSession not started, ignore Asr"));
    recording->Start();
    recording->Stop();
    recording->Start();
    EXPECT_EQ(std::exchange(results, {}), Lines{"error: Started failed, already stopped"});

    const auto realtime = CollectResults(Service().NewAsrRealtimeSession());
    realtime->WriteAudioData({}, /*len=*/0);
    realtime->FinishAudio();
    EXPECT_EQ(results,
              (Lines{"error: WriteAudioData failed, not started", "error: FinishAudio failed, not started"}));
}

TEST_F(SpeechTest, SmartChatRefusesToStartWithoutASkill) {
    const auto session = CollectResults(Service().NewSmartChatSession());
    session->Start();
    EXPECT_EQ(results, Lines{"error: Start failed, SkillId empty"});
    EXPECT_THAT(log, testing::HasSubstr("SmartChatSession SkillId is empty, ignore Start"));
}

TEST_F(SpeechTest, OnlyStreamedTextIsSplitAtChinesePunctuation) {
    AnswerWithTheTextAsSound();
    const auto session = CollectResults(Service().NewTtsSession());
    session->Start();
    // The server returns the text itself as the sound, but an error for "fail".
    session->Tts("a, a. ，fail。 c\u3000！", TtsPronouncer::Voice106, /*speed=*/5, /*pitch=*/6, /*volume=*/7,
                 TtsFormat::PCM_16K, /*streaming=*/true);
    EXPECT_EQ(TakeResults(3), (Lines{"piece 1: a, a.", "piece 2: ", "last piece 3: c"}));
    EXPECT_EQ(bodies[0], R"({"text":"a, a.","voice":106,"format":"pcm-16k","speed":5,"pitch":6,"volume":7})");

    SpeakWithoutStream(*session, "a。a");
    EXPECT_EQ(TakeResults(), Lines{"last piece 1: a。a"});

    // A text without words is over at once, so the next one isn't refused.
    Speak(*session, "");
    Speak(*session, "。");
    EXPECT_EQ(results, (Lines{"last piece 1: ", "last piece 1: "}));
}

TEST(TtsHandler, UnknownFormatHasNoName) {
    EXPECT_STREQ(AIChat::Core::TtsHandler::GetFormatString(TtsFormat(9)), "");
}

TEST_F(SpeechTest, NewTextIsRefusedUntilAllPiecesAreSpoken) {
    AnswerWithTheTextAsSound();
    const auto session = Service().NewTtsSession();
    // This listener requests another text after each result, even after an error.
    session->OnResult() += [&](const auto&) { Speak(*session, "new"); };
    CollectResults(session);
    session->Start();
    Speak(*session, "a。fail。c");
    const std::string refused = "error: Tts failed, previous not finished";
    EXPECT_EQ(TakeResults(6),
              (Lines{refused, "piece 1: a", refused, "piece 2: ", refused, "last piece 3: c"}));
}

TEST_F(SpeechTest, ListenerCanCancelTheRemainingPieces) {
    AnswerWithTheTextAsSound();
    const auto session = Service().NewTtsSession();
    session->OnResult() += [&](const auto& result) {
        results.push_back(result.Data->Data);
        session->CancelTts();
    };
    session->Start();
    Speak(*session, "a。b。c");
    EXPECT_EQ(TakeResults(), Lines{"a"});
}

TEST_F(SpeechTest, RecordingGivesItsTextOrAnError) {
    const std::pair<const char*, const char*> cases[] = {
        {R"({"error_code":"suc0000","data":{"result":"hello"}})", "hello (sentence ends)"},
        {R"({"error_code":"suc0000","data":{"result":""}})", "error: "},
        {R"({"error_code":"err2","error_msg":"deaf"})", "error err2: deaf"},
    };
    const auto session = CollectResults(Service().NewAsrStandardSession());
    session->Start();
    const Bytes recording = {1, 2, 3, 4};
    for (const auto& [response, result] : cases) {
        Answer(AsrPath, response);
        session->Asr(recording, /*len=*/3);
        EXPECT_EQ(TakeResults(), Lines{result});
    }
    // Only the first three bytes are sent, in Base64.
    EXPECT_EQ(server.Requests().back().body, R"({"format":"pcm","rate":16000,"len":3,"speech":"AQID"})");

    session->Asr(recording, /*len=*/5);
    EXPECT_EQ(results, Lines{"error: Asr failed, the data is shorter than the given length"});
}

// ---- Recognition while the user speaks

/// Fixture with a service to which the client sends sound while the user speaks. Each test sets in
/// `onMessage` how the service responds.
class RealtimeTest : public SpeechTest {
protected:
    RealtimeTest() {
        server.OnSocket(RealtimePath, [calls = calls](const Request& opening, Socket socket) {
            EXPECT_NE(opening.Header("X-Qor-Signature"), "");
            socket.OnMessage([calls, socket](const std::string& message, bool binary) {
                std::lock_guard lock(calls->mutex);
                calls->received.push_back(binary ? engine::Format("{0} bytes, the last one is {1}",
                                                                  message.size(),
                                                                  static_cast<int>(message.back()))
                                                 : message);
                if (calls->onMessage) calls->onMessage(socket, message);
            });
        });
    }
    /// Returns what the service has received. Sound is only described: "5120 bytes, the last one is 0".
    Lines ServerMessages() {
        std::lock_guard lock(calls->mutex);
        return calls->received;
    }
    /// A response to the client's first message. The service sends nothing more.
    static void SendFirstGuess(const Socket& socket, const std::string& message) {
        if (message.find("START") != message.npos)
            socket.SendText(R"({"type":"MID_TEXT","err_no":0,"result":"hel"})");
    }
    std::shared_ptr<IAsrRealtimeSession> Start() {
        const auto session = CollectResults(Service().NewAsrRealtimeSession());
        session->SetLmId(1234);
        session->Start();
        return session;
    }

    /// Shared with the server's thread, which can still receive messages while the fixture is destroyed.
    struct Calls {
        std::mutex mutex;
        Lines received;
        std::function<void(const Socket& socket, const std::string& message)> onMessage;
    };
    const std::shared_ptr<Calls> calls = std::make_shared<Calls>();
    /// Called for each message that the service receives.
    std::function<void(const Socket& socket, const std::string& message)>& onMessage = calls->onMessage;
};

TEST_F(RealtimeTest, TextGrowsWhileTheUserSpeaks) {
    onMessage = [](const Socket& socket, const std::string& message) {
        const bool isFirst = message.find("START") != message.npos;
        if (!isFirst) return socket.Close();
        // "MID_TEXT" is a guess for the current sentence, and "FIN_TEXT" its final text.
        for (const char* text : {R"({"type":"MID_TEXT","result":"hel"})",
                                 // The client must ignore these two.
                                 R"({"type":"FIN_TEXT","err_no":1,"result":"no"})", "nonsense",
                                 R"({"type":"FIN_TEXT","err_no":0,"result":"hello,"})",
                                 R"({"type":"MID_TEXT","err_no":0,"result":" wor"})"})
            socket.SendText(text);
    };
    const auto session = Start();
    EXPECT_EQ(TakeResults(3), (Lines{"hel", "hello, (sentence ends)", "hello, wor"}));
    session->FinishAudio();
    EXPECT_EQ(TakeResults(), Lines{"hello, wor (recognition ends)"});
}

TEST_F(RealtimeTest, SoundIsSentInFramesOf5120Bytes) {
    const auto session = Start();
    session->WriteAudioData(Bytes(5121, 7), /*len=*/5121);
    session->FinishAudio();
    ASSERT_TRUE(Await([&] { return ServerMessages().size() == 4; }));

    // The last frame is filled up with zeros. Start() has chosen the language model 1234.
    EXPECT_THAT(ServerMessages(),
                testing::ElementsAre(testing::HasSubstr(R"("dev_pid":15372,"lm_id":1234,"cuid":")"),
                                     "5120 bytes, the last one is 7", "5120 bytes, the last one is 0",
                                     R"({"type":"FINISH"})"));
}

TEST_F(RealtimeTest, RecognitionEndsEvenIfTheServiceNeverCloses) {
    onMessage = SendFirstGuess;
    const auto session = Start();
    session->FinishAudio();
    EXPECT_EQ(TakeResults(2), (Lines{"hel", "hel (recognition ends)"}));
}

TEST_F(RealtimeTest, StoppedSessionCancelsTheRecognitionAndReportsNothing) {
    onMessage = SendFirstGuess;
    const auto session = Start();
    EXPECT_EQ(TakeResults(), Lines{"hel"});
    session->Stop();
    EXPECT_TRUE(AwaitLong([&] { return ServerMessages().back() == R"({"type":"CANCEL"})"; }));
    EXPECT_EQ(results, Lines{});
}

TEST_F(RealtimeTest, RefusedConnectionGivesAnErrorAndTheEnd) {
    server.AddFault(RealtimePath, {.status = 500});
    const auto session = Start();
    EXPECT_THAT(TakeResults(2),
                testing::ElementsAre(testing::StartsWith("error: "), " (sentence ends) (recognition ends)"));
}

// ---- Push to talk

/// A microphone whose samples all have the same level, which tests can change.
struct SteadyMicrophone : engine::MicrophoneDevice {
    std::string Name() const override { return "Microphone"; }
    bool Begin(int) override { return isOpen = true; }
    void End() override { isOpen = false; }
    void Read(double seconds, std::vector<float>& samples) override {
        samples.insert(samples.end(), static_cast<size_t>(seconds * 48000 + 0.5), level);
    }
    /// Level of the samples, from 0 to 1. 0.04 is spoken quietly: a volume of 4, where 3 is the least that
    /// counts as speech.
    static constexpr float Silence = 0, QuietSpeech = 0.04f, LoudSpeech = 1;
    float level = Silence;
    bool isOpen = false;
};

/// Fixture with a silent microphone, and a service that recognises "open sesame" in each recording. This text
/// may not be logged.
class ASRHelperTest : public SpeechTest {
protected:
    ASRHelperTest() {
        app.AddStep(engine::FrameMoment::Devices,
                    [this] { engine::Microphone::Update(app.clock.UnscaledFrameTime()); });
        engine::Microphone::SetDevices({microphone});
        Answer(AsrPath, R"({"error_code":"suc0000","data":{"result":"open sesame"}})");
        secrets.emplace_back("open sesame");
    }
    ~ASRHelperTest() override { engine::Microphone::SetDevices({}); }

    /// Starts a recording for `window`. It ends after three seconds without speech, or half a second after
    /// the user has spoken. Its result becomes a line in `results`, which begins with `name`.
    void Record(const std::string& name) {
        const auto addLine = [this, name](bool ok, const std::string& message, const std::string& text) {
            results.push_back(name + (ok ? " succeeded: " : " failed: ") + message);
            if (!text.empty()) results.back() += " " + text;
        };
        MetaCore::ASRHelper::Instance()->ASRStartRecord({window, addLine}, /*normVolume=*/3,
                                                        /*normVolumeTime=*/3, /*endTime=*/0.5f);
    }
    /// Returns the line of a recording whose text was recognised.
    static std::string Recognised(const std::string& name) {
        return name + " succeeded: success. open sesame";
    }
    /// Waits for the next request. Returns how many seconds of sound it contains.
    double AwaitSentSeconds() {
        const size_t requests = server.Requests().size();
        EXPECT_TRUE(AwaitLong([&] { return server.Requests().size() > requests; }));
        constexpr double BytesPerSecond = 32000;
        return engine::JsonData::Parse(server.Requests().back().body).At("len").AsInt() / BytesPerSecond;
    }

    std::shared_ptr<SteadyMicrophone> microphone = std::make_shared<SteadyMicrophone>();
    engine::SceneObject* window = engine::SceneObject::Create("Window");
};

TEST_F(ASRHelperTest, RecordingEndsAfterThreeSecondsOfSilence) {
    Record("silent");
    EXPECT_NEAR(AwaitSentSeconds(), 3, 0.3);
    EXPECT_EQ(TakeResults(), Lines{Recognised("silent")});
}

TEST_F(ASRHelperTest, RecordingEndsHalfASecondAfterTheUserHasSpoken) {
    // The user speaks for five seconds.
    Record("spoken");
    microphone->level = SteadyMicrophone::QuietSpeech;
    for (int i = 0; i < 50; ++i) app.RunFrame(0.1);
    EXPECT_EQ(results, Lines{}) << "the recording must go on while the user speaks";
    microphone->level = SteadyMicrophone::Silence;
    EXPECT_NEAR(AwaitSentSeconds(), 5 + 0.5, 0.3);
    EXPECT_EQ(TakeResults(), Lines{Recognised("spoken")});
}

TEST_F(ASRHelperTest, RecordingFailsWithoutAMicrophoneOrAnAnswer) {
    // The message says that something is wrong with the recording.
    const std::string failed = " failed: 录制的音频资源出错！";
    engine::Microphone::SetDevices({});
    Record("first");
    EXPECT_EQ(TakeResults(), Lines{"first" + failed});
    engine::Microphone::SetDevices({microphone});
    Record("second");
    EXPECT_EQ(TakeResults(), Lines{Recognised("second")});
    engine::Microphone::SetDevices({});
    Record("third");
    EXPECT_EQ(TakeResults(), Lines{"third" + failed});

    engine::Microphone::SetDevices({microphone});
    server.AddFault(AsrPath, {.silent = true});
    Record("unanswered");
    EXPECT_EQ(TakeResults(), Lines{"unanswered failed: failure."});
}

TEST_F(ASRHelperTest, NewRecordingReplacesARunningOneButNotAFinishedOne) {
    microphone->level = SteadyMicrophone::LoudSpeech;
    Record("replaced");
    Record("finished");
    EXPECT_NEAR(AwaitSentSeconds(), 60, 0.1) << "a recording takes at most a minute";

    // The result of "finished" hasn't arrived yet.
    microphone->level = SteadyMicrophone::Silence;
    Record("new");
    EXPECT_EQ(TakeResults(2), (Lines{Recognised("finished"), Recognised("new")}));
}

TEST_F(ASRHelperTest, RecordingIsDroppedWhenItsWindowIsClosed) {
    microphone->level = SteadyMicrophone::LoudSpeech;
    Record("dropped");
    app.RunFrame(0.1);
    EXPECT_TRUE(microphone->isOpen);

    window->Destroy();
    for (int i = 0; i < 5; ++i) app.RunFrame(0.1);
    EXPECT_FALSE(microphone->isOpen);
    EXPECT_TRUE(server.Requests().empty()) << "the recording must not be sent";
}

}  // namespace Telvo::Zuzi::QEL::test
