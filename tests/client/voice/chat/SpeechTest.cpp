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

/// Fixture for speech synthesis and recognition. The log must tell what a session refuses. Callers compare
/// the error texts, so each kind of session must keep its own ones.
class SpeechTest : public ChatTest {
protected:
    /// Makes the server return the requested text itself as the audio. Only the text "b" gets an error.
    void AnswerWithTheTextAsSound() {
        server.Route("POST", TtsPath, [this](const Request& request, Reply reply) {
            EXPECT_EQ(request.Header("Response-Type"), "sync");
            bodies.push_back(request.body);
            const std::string text = engine::JsonData::Parse(request.body).At("text").AsText();
            reply.Send(text == "b" ? R"({"error_code":"err1","error_msg":"no"})"
                                   : R"({"error_code":"suc0000","data":{"audio":")" + engine::ToBase64(text) +
                                         R"("}})");
        });
    }
    /// The bodies of all requests for speech synthesis.
    Lines bodies;
};

TEST_F(SpeechTest, SynthesisRefusesCallsBeforeTheStartAndAfterTheStop) {
    const auto session = CollectResults(Service().NewTtsSession());
    const auto speak = [&] { session->Tts("", {}, 5, 5, 5, TtsFormat::WAV, true); };

    // The session hasn't been started.
    session->Stop();
    speak();
    EXPECT_EQ(std::exchange(results, {}), Lines{"error : Tts failed, not stopped"});
    EXPECT_THAT(log, testing::HasSubstr("TtsSession has not started, ignore Stop"));

    // While it's running, an empty text gives an empty last piece.
    session->Start();
    session->Start();
    speak();
    session->CancelTts();
    EXPECT_EQ(std::exchange(results, {}), Lines{"-1 "});
    EXPECT_THAT(log, testing::HasSubstr("TtsSession has already started, ignore Start"));
    EXPECT_THAT(log, testing::HasSubstr("TtsSession previous tts not running, ignore CancelTts"));

    // It has been stopped, and can't be started again.
    session->Stop();
    session->Stop();
    speak();
    session->Start();
    EXPECT_EQ(results,
              (Lines{"error : Tts failed, already stopped", "error : Start failed, already stopped"}));
    EXPECT_THAT(log, testing::HasSubstr("TtsSession has already stopped, ignore Stop"));
}

TEST_F(SpeechTest, RecognitionOfRecordingsRefusesInvalidCalls) {
    const auto session = CollectResults(Service().NewAsrStandardSession());
    session->Asr({}, 0);
    EXPECT_EQ(std::exchange(results, {}), Lines{"error : Asr failed, not started"});
    EXPECT_THAT(log, testing::HasSubstr("AsrStandardSession not started, ignore Asr"));

    session->Start();
    session->Asr(Bytes(4), 5);
    EXPECT_EQ(std::exchange(results, {}),
              Lines{"error : Asr failed, the data is shorter than the given length"});

    session->Stop();
    session->Start();
    EXPECT_EQ(results, Lines{"error : Started failed, already stopped"});
}

TEST_F(SpeechTest, RealtimeRecognitionRefusesSoundBeforeTheStart) {
    const auto session = CollectResults(Service().NewAsrRealtimeSession());
    session->WriteAudioData({}, 0);
    session->FinishAudio();
    EXPECT_EQ(results, (Lines{"error : WriteAudioData failed, not started",
                              "error : FinishAudio failed, not started"}));
}

TEST_F(SpeechTest, SmartChatRefusesToStartWithoutASkill) {
    const auto session = CollectResults(Service().NewSmartChatSession());
    session->Start();
    EXPECT_EQ(results, Lines{"error : Start failed, SkillId empty"});
    EXPECT_THAT(log, testing::HasSubstr("SmartChatSession SkillId is empty, ignore Start"));
}

TEST_F(SpeechTest, StreamedTextIsSplitAtChinesePunctuation) {
    AnswerWithTheTextAsSound();
    const auto session = CollectResults(Service().NewTtsSession());
    session->Start();
    // A text without words gives an empty last piece, and is over at once. So the next one isn't refused. The
    // server returns an error for "b", so that piece is silent.
    session->Tts("。", {}, 5, 5, 5, TtsFormat::WAV, /*streaming=*/true);
    session->Tts("a, a. ，b。 c\u3000！", TtsPronouncer::Voice106, 5, 6, 7, TtsFormat::PCM_16K,
                 /*streaming=*/true);
    EXPECT_EQ(TakeResults(4), (Lines{"-1 ", "1 a, a.", "2 ", "-3 c"}));
    EXPECT_EQ(bodies[0], R"({"text":"a, a.","voice":106,"format":"pcm-16k","speed":5,"pitch":6,"volume":7})");

    // Any other text is spoken in one piece.
    constexpr auto UnknownFormat = TtsFormat(9);
    session->Tts("a。a", {}, 5, 5, 5, UnknownFormat, /*streaming=*/false);
    EXPECT_EQ(TakeResults(), Lines{"-1 a。a"});
    EXPECT_THAT(bodies.back(), testing::HasSubstr(R"("format":"")"));
}

TEST_F(SpeechTest, NewTextIsRefusedUntilAllPiecesAreSpoken) {
    AnswerWithTheTextAsSound();
    const auto session = Service().NewTtsSession();
    const auto speak = [&] { session->Tts("a。b。c", {}, 5, 5, 5, TtsFormat::WAV, true); };
    // This listener calls speak() again after each result, even after an error.
    session->OnResult() += [&](const auto&) { speak(); };
    CollectResults(session);
    session->Start();
    speak();
    const std::string refused = "error : Tts failed, previous not finished";
    EXPECT_EQ(TakeResults(6), (Lines{refused, "1 a", refused, "2 ", refused, "-3 c"}));
}

TEST_F(SpeechTest, ListenerCanCancelTheRemainingPieces) {
    AnswerWithTheTextAsSound();
    const auto session = Service().NewTtsSession();
    session->OnResult() += [&](const auto& result) {
        results.push_back(result.Data->Data);
        session->CancelTts();
    };
    session->Start();
    session->Tts("a。b。c", {}, 5, 5, 5, TtsFormat::WAV, true);
    EXPECT_EQ(TakeResults(), Lines{"a"});
}

TEST_F(SpeechTest, RecordingGivesItsTextOrAnError) {
    // The response of the service, and the result
    const std::pair<const char*, const char*> cases[] = {
        {R"({"error_code":"suc0000","data":{"result":"four"}})", "four."},
        {R"({"error_code":"suc0000","data":{"result":""}})", "error : "},
        {R"({"error_code":"err2","error_msg":"deaf"})", "error err2: deaf"},
    };
    const auto session = CollectResults(Service().NewAsrStandardSession());
    session->Start();
    for (const auto& [body, result] : cases) {
        Answer(AsrPath, body);
        session->Asr(Bytes{1, 2, 3, 4}, 3);
        EXPECT_EQ(TakeResults(), Lines{result});
    }
    // Only the first three bytes are sent, in Base64.
    EXPECT_EQ(server.Requests().back().body, R"({"format":"pcm","rate":16000,"len":3,"speech":"AQID"})");
}

// ---- Recognition while the user speaks

/// Fixture with a service to which the client sends sound while the user speaks. Each test sets in
/// `onMessage` how the service responds.
class RealtimeTest : public SpeechTest {
protected:
    RealtimeTest() {
        server.OnSocket(RealtimePath, [this](const Request& opening, Socket socket) {
            EXPECT_NE(opening.Header("X-Qor-Signature"), "");
            socket.OnMessage([this, socket](const std::string& message, bool binary) {
                std::lock_guard lock(mutex);
                received.push_back(binary ? engine::ToText(message.size()) + message.back() : message);
                if (onMessage) onMessage(socket, message);
            });
        });
    }
    /// Returns what the service has received. Sound is noted as its size and its last byte, for example
    /// "5120a".
    Lines ServerMessages() {
        std::lock_guard lock(mutex);
        return received;
    }
    /// A response to the client's first message. The service sends nothing more.
    static void SendFirstGuess(const Socket& socket, const std::string& message) {
        if (message.find("START") != message.npos)
            socket.SendText(R"({"type":"MID_TEXT","err_no":0,"result":"half"})");
    }
    std::shared_ptr<IAsrRealtimeSession> Start() {
        const auto session = CollectResults(Service().NewAsrRealtimeSession());
        session->SetLmId(1234);
        session->Start();
        return session;
    }

    std::mutex mutex;
    Lines received;
    std::function<void(const Socket& socket, const std::string& message)> onMessage;
};

TEST_F(RealtimeTest, TextGrowsWhileTheUserSpeaks) {
    onMessage = [](const Socket& socket, const std::string& message) {
        if (message.find("START") != message.npos) {
            for (const char* text : {// A first guess
                                     R"({"type":"MID_TEXT","result":"ab"})",
                                     // Messages that the client must ignore: an error, and one without JSON
                                     R"({"type":"FIN_TEXT","err_no":1,"result":"no"})", "nonsense",
                                     // The whole first sentence, and a first guess for the second one
                                     R"({"type":"FIN_TEXT","err_no":0,"result":"abc"})",
                                     R"({"type":"MID_TEXT","err_no":0,"result":"x"})"})
                socket.SendText(text);
        } else if (message.find("FINISH") != message.npos) {
            socket.Close();
        }
    };
    const auto session = Start();
    session->WriteAudioData(Bytes(5121, 'a'), 5121);
    EXPECT_EQ(TakeResults(3), (Lines{"ab", "abc.", "abcx"}));

    session->FinishAudio();
    EXPECT_EQ(TakeResults(), Lines{"abcx end"});
    EXPECT_THAT(ServerMessages()[0], testing::HasSubstr(R"("dev_pid":15372,"lm_id":1234,"cuid":")"));
    // Sound is sent in frames of 5120 bytes. The last one is filled up with zeros.
    EXPECT_THAT(std::vector(received.begin() + 1, received.end()),
                testing::ElementsAre("5120a", std::string("5120\0", 5), R"({"type":"FINISH"})"));
}

TEST_F(RealtimeTest, RecognitionEndsEvenIfTheServiceNeverCloses) {
    onMessage = SendFirstGuess;
    const auto session = Start();
    session->FinishAudio();
    EXPECT_EQ(TakeResults(2), (Lines{"half", "half end"}));
}

TEST_F(RealtimeTest, StoppedSessionCancelsTheRecognitionAndReportsNothing) {
    onMessage = SendFirstGuess;
    const auto session = Start();
    EXPECT_EQ(TakeResults(), Lines{"half"});
    session->Stop();
    EXPECT_TRUE(AwaitLong([&] { return ServerMessages().back() == R"({"type":"CANCEL"})"; }));
    EXPECT_EQ(results, Lines{});
}

TEST_F(RealtimeTest, RefusedConnectionGivesAnErrorAndTheEnd) {
    server.AddFault(RealtimePath, {.status = 500});
    const auto session = Start();
    EXPECT_THAT(TakeResults(2), testing::ElementsAre(testing::StartsWith("error : "), ". end"));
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

/// Fixture with a silent microphone and a service that recognises the text "472915" in each recording.
class ASRHelperTest : public SpeechTest {
protected:
    ASRHelperTest() {
        app.AddStep(engine::FrameMoment::Devices,
                    [this] { engine::Microphone::Update(app.clock.UnscaledFrameTime()); });
        engine::Microphone::SetDevices({speaker});
        Answer(AsrPath, R"({"error_code":"suc0000","data":{"result":"472915"}})");
    }
    ~ASRHelperTest() override { engine::Microphone::SetDevices({}); }

    /// Starts a recording that ends after three seconds without speech, or half a second after the user has
    /// spoken. Speech is at least as loud as 3. The result begins with `name`, and then tells whether the
    /// recording has succeeded.
    void Record(const char* name) {
        MetaCore::ASRHelper::Instance()->ASRStartRecord(
            [this, name](bool ok, const std::string& message, const std::string& text) {
                results.push_back(engine::Format("{0} {1} {2} {3}", name, ok, message, text));
            },
            3, 3, 0.5f);
    }
    /// Waits for the next request. Returns how many seconds of sound it contains.
    double AwaitSentSeconds() {
        const size_t requests = server.Requests().size();
        EXPECT_TRUE(AwaitLong([&] { return server.Requests().size() > requests; }));
        return engine::JsonData::Parse(server.Requests().back().body).At("len").AsInt() / 32000.0;
    }

    std::shared_ptr<Speaker> speaker = std::make_shared<Speaker>();
};

TEST_F(ASRHelperTest, RecordingEndsAfterThreeSecondsOfSilence) {
    Record("silent");
    EXPECT_NEAR(AwaitSentSeconds(), 3, 0.3);
    EXPECT_EQ(TakeResults(), Lines{"silent True success. 472915"});
    EXPECT_THAT(log + serverLog, testing::Not(testing::HasSubstr("472915"))) << "the text must not be logged";
}

TEST_F(ASRHelperTest, RecordingEndsHalfASecondAfterTheUserHasSpoken) {
    Record("speaks");
    speaker->level = 0.04f;
    for (int i = 0; i < 50; ++i) app.RunFrame(0.1);
    EXPECT_EQ(results, Lines{}) << "the recording must go on while the user speaks";
    speaker->level = 0;
    // Five seconds of speech and half a second of silence
    EXPECT_NEAR(AwaitSentSeconds(), 5.5, 0.3);

    // The next recording begins before the first result has arrived.
    Record("next");
    EXPECT_EQ(TakeResults(2), (Lines{"speaks True success. 472915", "next True success. 472915"}));
}

TEST_F(ASRHelperTest, RecordingFailsWithoutAMicrophone) {
    engine::Microphone::SetDevices({});
    Record("without a microphone");
    EXPECT_EQ(TakeResults(), Lines{"without a microphone False 录制的音频资源出错！ "});

    engine::Microphone::SetDevices({speaker});
    Record("with a microphone");
    EXPECT_EQ(TakeResults(), Lines{"with a microphone True success. 472915"});

    // The microphone is disconnected.
    engine::Microphone::SetDevices({});
    Record("without it again");
    EXPECT_EQ(TakeResults(), Lines{"without it again False 录制的音频资源出错！ "});
}

TEST_F(ASRHelperTest, NewRecordingReplacesTheOldOneAndEndsAfterAMinute) {
    // The user never stops speaking.
    speaker->level = 1;
    Record("replaced");
    Record("long");
    EXPECT_NEAR(AwaitSentSeconds(), 60, 0.1);
    EXPECT_EQ(TakeResults(), Lines{"long True success. 472915"});
}

TEST_F(ASRHelperTest, RecordingFailsIfTheServiceNeverAnswers) {
    server.AddFault(AsrPath, {.silent = true});
    Record("late");
    EXPECT_EQ(TakeResults(), Lines{"late False failure. "});
}

TEST_F(ASRHelperTest, RecordingIsDroppedWhenItsWindowIsClosed) {
    speaker->level = 1;
    engine::SceneObject* window = engine::SceneObject::Create("Window");
    MetaCore::ASRHelper::Instance()->ASRStartRecord(
        {window, [](bool, const std::string&, const std::string&) {}}, 3, 3, 0.5f);
    app.RunFrame(0.1);
    EXPECT_TRUE(speaker->isOpen);

    window->Destroy();
    for (int i = 0; i < 5; ++i) app.RunFrame(0.1);
    EXPECT_FALSE(speaker->isOpen);
    EXPECT_TRUE(server.Requests().empty()) << "the recording must not be sent";
}

}  // namespace Telvo::Zuzi::QEL::test
