#include <atomic>
#include <mutex>
#include <thread>

#include "client/avatar/kit/UpdateManager.h"
#include "client/voice/lips/VoiceExpression.h"
#include "client/voice/lips/WebSocketOfVTA.h"
#include "engine/base/Crypto.h"
#include "engine/base/JsonData.h"
#include "engine/base/Settings.h"
#include "outside/server/LocalServer.h"
#include "tests/engine/scene/Recorder.h"

namespace LOM::Moxel {
namespace {

using engine::JsonData;
using engine::SceneObject;
using engine::test::Lines;
using Ivra::BlendShapeName;
using Ivra::GenderType;
using outside::Request;
using outside::Socket;
using testing::ElementsAre;

// ---- Fake service
//
// For each sentence, the service sends a message with the text, and then the frames. Each frame contains a
// face and a piece of the sound.

std::string Message(const char* action, const JsonData& body) {
    JsonData message;
    message["action"] = action;
    message["body"] = body.Write();
    return message.Write();
}

std::string Subtitle(const std::string& content) {
    JsonData body;
    body["content"] = content;
    return Message("DOWN_SUBTITLE", body);
}

/// Returns the contents of a frame. `jaw`: how far the mouth is open, from 0 to 1. `samples`: length of the
/// sound. The usual 640 samples take 0.04 seconds, which is also the time between two frames.
JsonData FaceAndSound(double jaw, size_t samples = 640) {
    constexpr size_t WavHeader = 44, SampleSize = 2;
    JsonData agent;
    agent["audio"] = engine::ToBase64(std::string(WavHeader + samples * SampleSize, 'a'));
    agent["values"]["jawOpen"] = jaw;
    agent["values"]["tongueOut"] = 1;
    return agent;
}

std::string Frame(const JsonData& agent, bool isFirst, bool isLast) {
    JsonData body;
    body["initial"] = isFirst;
    // The announced number of frames is far too large. The client mustn't reserve memory for all of them.
    if (isFirst) body["frame_size"] = int64_t{1} << 60;
    body["frame"]["animation"]["agent"] = agent;
    body["last"] = isLast;
    return Message("THREEJS", body);
}
std::string FirstFrame() { return Frame(FaceAndSound(1), /*isFirst=*/true, /*isLast=*/false); }
std::string LastFrame() { return Frame(FaceAndSound(1), /*isFirst=*/false, /*isLast=*/true); }
std::string OnlyFrame() { return Frame(FaceAndSound(1), /*isFirst=*/true, /*isLast=*/true); }

/// Sends a sentence's text and its first frame. More frames must follow.
void BeginSentence(const Socket& socket, const std::string& text) {
    socket.SendText(Subtitle(text));
    socket.SendText(FirstFrame());
}
/// Sends a whole sentence, which has one frame.
void SendSentence(const Socket& socket, const std::string& text) {
    // The client must ignore a heartbeat, and a last frame without a first one.
    socket.SendText(R"({"action":"HEART_BEAT"})");
    socket.SendText(LastFrame());
    // Send fragments of one byte, so that some end inside a character.
    const std::string subtitle = Subtitle(text);
    for (size_t i = 0; i < subtitle.size(); ++i)
        socket.SendText(subtitle.substr(i, 1), i + 1 == subtitle.size());
    socket.SendText(OnlyFrame());
}

/// Fixture with a fake service and a client that hasn't connected yet. The service accepts the login, and
/// answers each request with a whole sentence unless a test replaces `answer`. The text "你好" may not be
/// logged.
class LipsTest : public engine::test::SceneTest {
protected:
    LipsTest() {
        server.OnSocket("/digitalhuman-ws", [this](const Request&, Socket socket) {
            socket.OnMessage([this, socket](const std::string& text, bool) {
                const JsonData message = JsonData::Parse(text);
                const std::string action = message.At("action").AsText();
                {
                    std::lock_guard lock(mutex);
                    received.push_back(action + message.GetValue("body", ""));
                }
                if (action == "CONNECT") socket.SendText(R"({"action":"CONNECT","message":"success"})");
                if (action == "TEXT_RENDER")
                    answer(socket, JsonData::Parse(message.At("body").AsText()).At("text").AsText());
            });
        });
        server.Start();
        lips = std::make_shared<WebSocketOfVTA>("ws" + server.Url("").substr(4), "id", "key");
        lips->AuthAction += [this](bool succeeded) { isLoggedIn = succeeded; };
        lips->LasthAction +=
            [this](const WebSocketOfVTA::Sentence& sentence) { sentences.push_back(sentence); };
    }
    ~LipsTest() override {
        lips = nullptr;
        EXPECT_THAT(log, testing::Not(testing::Contains(testing::HasSubstr("你好"))));
    }

    void RunFrame(double seconds = 0) {
        app.RunFrame(seconds);
        Ivra::UpdateManager::GetInstance().RunCallBack();
    }
    /// Runs frames until `done` returns true. No time passes for the client. Returns false after 5000 frames.
    bool Await(const std::function<bool()>& done) {
        for (int i = 0; i < 5000; ++i) {
            if (done()) return true;
            RunFrame();
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        }
        return false;
    }
    /// Returns all messages that the service has received: the action, followed by the body.
    Lines ServerMessages() {
        std::lock_guard lock(mutex);
        return received;
    }

    outside::LocalServer server;
    std::mutex mutex;
    Lines received;
    std::function<void(const Socket& socket, const std::string& text)> answer = SendSentence;
    std::shared_ptr<WebSocketOfVTA> lips;
    bool isLoggedIn = false;
    /// All sentences that the client has reported.
    std::vector<WebSocketOfVTA::Sentence> sentences;
};

TEST_F(LipsTest, SentenceIsRequestedOnceForEachVoice) {
    lips->Send("你好", GenderType::Female);
    lips->Send("你好", GenderType::Male);
    ASSERT_TRUE(Await([&] { return sentences.size() == 2; }));
    EXPECT_EQ(sentences[0]->Content, "你好");
    EXPECT_EQ(sentences[0]->AudioClipMV->Frames(), 640u) << "the sound of the only frame has 640 samples";
    // The login comes first. The woman's voice has the number 4117, and the man's 106.
    EXPECT_THAT(ServerMessages(), ElementsAre(R"(CONNECT{"appId":"id","appKey":"key"})",
                                              R"(TEXT_RENDER{"text":"你好","per":4117})",
                                              R"(TEXT_RENDER{"text":"你好","per":106})"));

    // Both sentences are in the cache now, so Send() returns them at once.
    lips->Send("你好", GenderType::Male);
    lips->Send("你好", GenderType::Female);
    ASSERT_EQ(sentences.size(), 4u);
    EXPECT_EQ(sentences[2], sentences[1]);
    EXPECT_EQ(sentences[3], sentences[0]);
    EXPECT_EQ((*lips)["你好_male"], sentences[1]);
    EXPECT_EQ(ServerMessages().size(), 3u) << "there must be no further request";
}

TEST_F(LipsTest, SkippedRequestGetsNoSentence) {
    // The service answers only after the third request, and skips the second one.
    answer = [](const Socket& socket, const std::string& text) {
        if (text != "third") return;
        SendSentence(socket, "first");
        SendSentence(socket, "third");
    };
    const auto request = [&](const std::string& text) {
        return lips->Send(text, GenderType::Female).WithTimeout(10);
    };
    const auto first = request("first"), second = request("second"), third = request("third");
    ASSERT_TRUE(Await([&] { return !third->KeepWaiting(); }));
    EXPECT_EQ((*third->Result())->Content, "third");
    EXPECT_EQ((*first->Result())->Content, "first");
    ASSERT_FALSE(second->KeepWaiting());
    EXPECT_EQ(second->Result().value(), nullptr);
}

TEST_F(LipsTest, CacheKeepsTheLastThirtySentences) {
    const auto requestAndWait = [&](const std::string& text) {
        const auto sentence = lips->Send(text, GenderType::Female).WithTimeout(10);
        return Await([&] { return !sentence->KeepWaiting(); });
    };
    ASSERT_TRUE(requestAndWait("first"));
    EXPECT_TRUE((*lips)["first_female"]);

    // The next thirty sentences, "0" to "29", leave no room for the first one.
    for (int i = 0; i < 30; ++i) ASSERT_TRUE(requestAndWait(engine::ToText(i)));
    EXPECT_FALSE((*lips)["first_female"]);
    EXPECT_TRUE((*lips)["0_female"]);
}

TEST_F(LipsTest, SentenceWithoutItsLastFrameIsDropped) {
    bool hasBegun = false;
    lips->InitialAction += [&] { hasBegun = true; };
    const auto requestUntilConnectionEnds = [&] {
        hasBegun = false;
        lips->Send("a", GenderType::Female);
        return Await([&] { return hasBegun && lips->State() != engine::SocketState::Open; });
    };
    answer = [](const Socket& socket, const std::string& text) {
        BeginSentence(socket, text);
        socket.Close();
    };
    ASSERT_TRUE(requestUntilConnectionEnds());

    // After a message that it can't read, the client drops the connection.
    answer = [](const Socket& socket, const std::string& text) {
        BeginSentence(socket, text);
        socket.SendText("nonsense");
    };
    ASSERT_TRUE(requestUntilConnectionEnds());
    EXPECT_TRUE(sentences.empty());

    answer = [](const Socket& socket, const std::string& text) {
        BeginSentence(socket, text);
        socket.SendText(LastFrame());
    };
    lips->Send("a", GenderType::Female);
    ASSERT_TRUE(Await([&] { return !sentences.empty(); }));
    EXPECT_EQ(sentences[0]->Length(), 2u) << "the sentence must have its two frames";
    EXPECT_THAT(ServerMessages(), testing::Contains(testing::StartsWith("TEXT_RENDER")).Times(3))
        << "the client must not repeat requests by itself";
}

TEST_F(LipsTest, ClientConnectsByItselfAndSendsAHeartbeatAfterTenSeconds) {
    ASSERT_TRUE(Await([&] { return isLoggedIn; }));
    EXPECT_EQ(ServerMessages().size(), 1u);
    RunFrame(10.1);
    ASSERT_TRUE(Await([&] { return ServerMessages().size() == 2; }));
    EXPECT_EQ(ServerMessages()[1], "HEART_BEAT");
}

TEST_F(LipsTest, LostConnectionIsOpenedAgainAfterLongerAndLongerPauses) {
    ASSERT_TRUE(Await([&] { return isLoggedIn; }));
    server.AddFault("/digitalhuman-ws", {.status = 500});
    lips->Abort();
    size_t attempts = server.Requests().size();
    // The first attempt comes only when the next heartbeat is due.
    for (const double pause : {10, 1, 2, 4}) {
        SCOPED_TRACE(pause);
        RunFrame(pause - 0.1);
        // An attempt would take a few frames.
        for (int i = 0; i < 20; ++i) RunFrame();
        EXPECT_EQ(server.Requests().size(), attempts) << "there must be no attempt before the pause is over";
        RunFrame(0.2);
        ++attempts;
        ASSERT_TRUE(Await([&] {
            return server.Requests().size() == attempts && lips->State() == engine::SocketState::None;
        }));
    }

    // A request doesn't wait for the next attempt. It connects at once, and ends when that has failed.
    const auto sentence = lips->Send("a", GenderType::Female).WithTimeout(10);
    EXPECT_TRUE(Await([&] { return server.Requests().size() == attempts + 1; }));
    EXPECT_TRUE(Await([&] { return !sentence->KeepWaiting(); }));
}

TEST(BlendShapesData, SentenceHasTheFacesAndTheSoundOfAllFrames) {
    BlendShapesData sentence;
    sentence.AddFrame(FaceAndSound(/*jaw=*/0.25, /*samples=*/640));
    sentence.AddFrame(FaceAndSound(/*jaw=*/7, /*samples=*/0));
    sentence.MergeVoiceByPCM();
    EXPECT_EQ(sentence.AudioClipMV->Frames(), 640u);
    // The highest value for the jaw is 1.
    EXPECT_THAT(sentence.BsValues, ElementsAre(BlendShapesData::Face{{BlendShapeName::JawOpen, 0.25f}},
                                               BlendShapesData::Face{{BlendShapeName::JawOpen, 1.0f}}));
}

// ---- The face

/// Fixture with a head that doesn't speak. Its face has all blend shapes. Their weights go from 0 to 100.
class FaceTest : public engine::test::SceneTest {
protected:
    FaceTest() {
        engine::Settings::Get().headless = true;
        engine::audio::Start(app);
        const auto mesh = engine::Asset<engine::Mesh>::Make("Face");
        const engine::Vector3 point{1, 0, 0};
        mesh->SetVertices({&point, 1});
        for (int i = 0; i < 51; ++i) mesh->AddBlendShape("x", {&point, 1});
        renderer = SceneObject::Create("Face", head)->AddComponent<engine::SkinnedMeshRenderer>().Get();
        renderer->SetMesh(mesh);
        face = head->AddComponent<VoiceExpression>().Get();
        app.RunFrame(0.01);
        source = head->GetComponent<engine::AudioSource>().Get();
    }
    ~FaceTest() override {
        engine::audio::Stop();
        engine::Settings::Get() = {};
    }
    /// Returns a sentence whose n-th frame opens the jaw by n hundredths. The frames are 0.04 seconds apart.
    static std::shared_ptr<const BlendShapesData> Sentence(int frames) {
        const auto sentence = std::make_shared<BlendShapesData>("a");
        for (int i = 0; i < frames; ++i) sentence->AddFrame(FaceAndSound(i / 100.0));
        sentence->MergeVoiceByPCM();
        return sentence;
    }
    float Weight(BlendShapeName shape) const {
        return renderer->BlendShapeWeight(static_cast<size_t>(shape));
    }
    float Jaw() const { return std::round(Weight(BlendShapeName::JawOpen)); }
    /// Returns whether the face has the slight smile that it shows when it doesn't speak.
    bool Smiles() const { return Weight(BlendShapeName::MouthSmileLeft) == 20; }
    /// Begins a sentence of two seconds, and returns after 0.8 seconds. The face then shows frame 20.
    void SpeakHalfASentence() {
        face->SetBlendShapeValues(Sentence(/*frames=*/50));
        app.RunFrame(0.8);
        EXPECT_EQ(Jaw(), 20);
    }

    SceneObject* head = SceneObject::Create("Head");
    engine::SkinnedMeshRenderer* renderer;
    VoiceExpression* face;
    /// The source of the voice. VoiceExpression has added it.
    engine::AudioSource* source;
};

TEST_F(FaceTest, FaceFollowsTheSoundAndSmilesBeforeAndAfterwards) {
    EXPECT_TRUE(Smiles());
    face->SetBlendShapeValues(Sentence(/*frames=*/10));
    EXPECT_TRUE(source->IsPlaying());

    // There is a frame every 0.04 seconds, and each opens the jaw one percent further. The face shows the
    // nearest frame.
    const double start = app.clock.Time();
    for (const auto& [seconds, jaw] : {std::pair{0.01, 0}, {0.05, 1}, {0.07, 2}, {0.19, 5}}) {
        app.RunFrame(start + seconds - app.clock.Time());
        EXPECT_EQ(Jaw(), jaw) << "after " << seconds << " seconds";
    }
    EXPECT_TRUE(face->Speaking());

    // After 0.4 seconds, the sentence is over.
    app.RunFrame(0.21);
    EXPECT_FALSE(face->Speaking());
    EXPECT_TRUE(Smiles());
}

TEST_F(FaceTest, NewSentenceEndsThePreviousOne) {
    SpeakHalfASentence();
    // The new sentence takes 0.2 seconds. The rest of the previous one would take 1.2 seconds.
    face->SetBlendShapeValues(Sentence(/*frames=*/5));
    app.RunFrame(0.3);
    EXPECT_FALSE(face->Speaking());

    const auto emptySentence = std::make_shared<BlendShapesData>();
    SpeakHalfASentence();
    face->SetBlendShapeValues(emptySentence);
    EXPECT_FALSE(face->Speaking());
    EXPECT_FALSE(source->IsPlaying());
    EXPECT_EQ(Jaw(), 0);
}

TEST_F(FaceTest, HiddenHeadStopsSpeakingForGood) {
    SpeakHalfASentence();
    head->SetActive(false);
    EXPECT_EQ(Jaw(), 0);

    head->SetActive(true);
    app.RunFrame(0.1);
    EXPECT_FALSE(face->Speaking());
    EXPECT_FALSE(source->IsPlaying());
    EXPECT_TRUE(Smiles());
}

}  // namespace
}  // namespace LOM::Moxel
