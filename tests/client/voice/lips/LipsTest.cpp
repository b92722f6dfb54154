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
    JsonData agent;
    agent["audio"] = engine::ToBase64(std::string(44 + samples * 2, 'a'));
    agent["values"]["jawOpen"] = jaw;
    agent["values"]["tongueOut"] = 1;
    return agent;
}

std::string Frame(const JsonData& agent, bool initial, bool last, int64_t count) {
    JsonData body;
    body["initial"] = initial;
    if (initial) body["frame_size"] = count;
    body["frame"]["animation"]["agent"] = agent;
    body["last"] = last;
    return Message("THREEJS", body);
}
/// `count`: the number of frames that the service announces.
std::string FirstFrame(const JsonData& agent, int64_t count) { return Frame(agent, true, false, count); }
std::string LastFrame(const JsonData& agent) { return Frame(agent, false, true, 0); }
std::string OnlyFrame(const JsonData& agent) { return Frame(agent, true, true, 1); }

/// Fixture with a fake service and a client that hasn't connected yet. The service accepts the login. Each
/// test sets in `answer` how the service handles a request.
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
                if (action == "TEXT_RENDER" && answer)
                    answer(socket, JsonData::Parse(message.At("body").AsText()).At("text").AsText());
            });
        });
        server.Start();
        lips = std::make_shared<WebSocketOfVTA>("ws" + server.Url("").substr(4), "id", "key");
        lips->LasthAction +=
            [this](const WebSocketOfVTA::Sentence& sentence) { sentences.push_back(sentence); };
    }
    ~LipsTest() override { lips = nullptr; }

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
    std::function<void(const Socket& socket, const std::string& text)> answer;
    std::shared_ptr<WebSocketOfVTA> lips;
    /// All sentences that the client has reported.
    std::vector<WebSocketOfVTA::Sentence> sentences;
};

TEST_F(LipsTest, SentenceIsRequestedOnceForEachVoice) {
    answer = [](const Socket& socket, const std::string& text) {
        // Send fragments of one byte, so that some end inside a character.
        const std::string subtitle = Subtitle(text);
        for (size_t i = 0; i < subtitle.size(); ++i)
            socket.SendText(subtitle.substr(i, 1), i + 1 == subtitle.size());
        socket.SendText(FirstFrame(FaceAndSound(0.25), /*count=*/2));
        // This frame has no sound, and its jaw is beyond the limit of 1.
        socket.SendText(LastFrame(FaceAndSound(7, /*samples=*/0)));
    };
    lips->Send("你好", GenderType::Female);
    lips->Send("你好", GenderType::Male);
    ASSERT_TRUE(Await([&] { return sentences.size() == 2; }));

    // The service has got the login and both requests. 4117 is the woman's voice, and 106 the man's.
    EXPECT_THAT(ServerMessages(), ElementsAre(R"(CONNECT{"appId":"id","appKey":"key"})",
                                              R"(TEXT_RENDER{"text":"你好","per":4117})",
                                              R"(TEXT_RENDER{"text":"你好","per":106})"));

    // A sentence has its text, and the faces and the sound of all frames.
    EXPECT_EQ(sentences[0]->Content, "你好");
    EXPECT_EQ(sentences[0]->AudioClipMV->Frames(), 640u);
    EXPECT_THAT(sentences[0]->BsValues, ElementsAre(BlendShapesData::Face{{BlendShapeName::JawOpen, 0.25f}},
                                                    BlendShapesData::Face{{BlendShapeName::JawOpen, 1.0f}}));

    // From now on, both come from the cache at once.
    lips->Send("你好", GenderType::Male);
    lips->Send("你好", GenderType::Female);
    ASSERT_EQ(sentences.size(), 4u);
    EXPECT_EQ(sentences[2], sentences[1]);
    EXPECT_EQ(sentences[3], sentences[0]);
    EXPECT_EQ((*lips)["你好_male"], sentences[1]);
    EXPECT_EQ(ServerMessages().size(), 3u) << "there must be no further request";

    for (const std::string& line : log)
        EXPECT_THAT(line, testing::Not(testing::HasSubstr("你好"))) << "the text must not be logged";
}

TEST_F(LipsTest, SkippedRequestGetsNoSentence) {
    answer = [](const Socket& socket, const std::string& text) {
        if (text == "old" || text == "lost") return;
        // The service sends the sentence "old" only when "new" is requested, and never sends "lost".
        for (const char* each : {"old", "new"}) {
            socket.SendText(Subtitle(each));
            socket.SendText(OnlyFrame(FaceAndSound(1)));
        }
    };
    const auto request = [&](const std::string& text) {
        return lips->Send(text, GenderType::Female).WithTimeout(10);
    };
    const auto oldOne = request("old"), lost = request("lost"), newOne = request("new");
    ASSERT_TRUE(Await([&] { return !newOne->KeepWaiting(); }));
    EXPECT_EQ((*newOne->Result())->Content, "new");
    EXPECT_EQ((*oldOne->Result())->Content, "old");
    EXPECT_FALSE(lost->KeepWaiting());
}

TEST_F(LipsTest, CacheKeepsTheLastThirtySentences) {
    answer = [](const Socket& socket, const std::string& text) {
        socket.SendText(Subtitle(text));
        socket.SendText(OnlyFrame(FaceAndSound(1)));
    };
    const auto requestAndWait = [&](const std::string& text) {
        const auto sentence = lips->Send(text, GenderType::Female).WithTimeout(10);
        return Await([&] { return !sentence->KeepWaiting(); });
    };
    ASSERT_TRUE(requestAndWait("new"));
    EXPECT_TRUE((*lips)["new_female"]);

    for (int i = 0; i < 30; ++i) ASSERT_TRUE(requestAndWait(engine::ToText(i)));
    EXPECT_FALSE((*lips)["new_female"]);
    EXPECT_TRUE((*lips)["0_female"]);
}

TEST_F(LipsTest, IncompleteSentenceIsDroppedWhenTheConnectionEnds) {
    std::atomic<int> requests = 0;
    answer = [&](const Socket& socket, const std::string& text) {
        // The client must ignore a last frame without a first one, and a heartbeat.
        socket.SendText(LastFrame(FaceAndSound(1)));
        socket.SendText(R"({"action":"HEART_BEAT"})");

        // The sentence begins. The announced number of frames is far too large.
        socket.SendText(Subtitle(text));
        socket.SendText(FirstFrame(FaceAndSound(1), int64_t{1} << 60));

        // The first sentence is cut off, the second one is followed by a message that the client can't read,
        // and the third one is complete.
        ++requests;
        if (requests == 1) return socket.Close();
        if (requests == 2) return socket.SendText("nonsense");
        socket.SendText(LastFrame(FaceAndSound(1)));
    };
    for (int i = 1; i <= 2; ++i) {
        lips->Send("a", GenderType::Female);
        ASSERT_TRUE(Await([&] { return requests == i && lips->State() != engine::SocketState::Open; }));
        EXPECT_TRUE(sentences.empty());
    }

    lips->Send("a", GenderType::Female);
    ASSERT_TRUE(Await([&] { return !sentences.empty(); }));
    EXPECT_EQ(requests, 3);
    EXPECT_EQ(sentences[0]->Length(), 2u) << "the sentence must have its two frames";
}

TEST_F(LipsTest, ConnectionIsKeptAliveAndRetriedAfterLongerAndLongerPauses) {
    // The client connects by itself, and sends a heartbeat after ten seconds.
    bool isAccepted = false;
    lips->AuthAction += [&](bool succeeded) { isAccepted = succeeded; };
    ASSERT_TRUE(Await([&] { return ServerMessages().size() == 1; }));
    ASSERT_TRUE(Await([&] { return isAccepted; }));
    RunFrame(10.1);
    ASSERT_TRUE(Await([&] { return ServerMessages().size() == 2; }));
    EXPECT_EQ(ServerMessages()[1], "HEART_BEAT");

    // The connection ends, and the service refuses all new ones. The first attempt takes the place of the
    // next heartbeat.
    server.AddFault("/digitalhuman-ws", {.status = 500});
    lips->Abort();
    size_t attempts = server.Requests().size();
    for (const double pause : {10, 1, 2, 4}) {
        SCOPED_TRACE(pause);
        RunFrame(pause - 0.1);
        for (int i = 0; i < 20; ++i) RunFrame();
        EXPECT_EQ(server.Requests().size(), attempts) << "there must be no attempt before the pause is over";
        RunFrame(0.2);
        ++attempts;
        ASSERT_TRUE(Await([&] {
            return server.Requests().size() == attempts && lips->State() == engine::SocketState::None;
        }));
    }

    // A request doesn't wait for the next attempt, and ends when its own one has failed. No time passes here.
    const auto sentence = lips->Send("a", GenderType::Female).WithTimeout(10);
    EXPECT_TRUE(Await([&] { return server.Requests().size() == attempts + 1; }));
    EXPECT_TRUE(Await([&] { return !sentence->KeepWaiting(); }));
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
    /// Begins a sentence of two seconds, and stops in its middle: 0.8 seconds are 20 frames.
    void SpeakHalfASentence() {
        face->SetBlendShapeValues(Sentence(50));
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
    face->SetBlendShapeValues(Sentence(10));
    EXPECT_TRUE(source->IsPlaying());

    // The face is updated at the end of each frame, here after 0.01, 0.05, 0.07 and 0.19 seconds. It shows
    // the sentence's nearest frame. There is one every 0.04 seconds.
    std::vector<float> jaws;
    for (const double step : {0.01, 0.04, 0.02, 0.12}) {
        app.RunFrame(step);
        jaws.push_back(Jaw());
    }
    EXPECT_THAT(jaws, ElementsAre(0, 1, 2, 5));
    EXPECT_TRUE(face->Speaking());

    // After 0.4 seconds, the sentence is over.
    app.RunFrame(0.21);
    EXPECT_FALSE(face->Speaking());
    EXPECT_TRUE(Smiles());
}

TEST_F(FaceTest, EmptySentenceStopsTheVoiceAndClosesTheMouth) {
    SpeakHalfASentence();
    face->SetBlendShapeValues(std::make_shared<BlendShapesData>());
    EXPECT_EQ(Jaw(), 0);
    EXPECT_FALSE(face->Speaking());
    EXPECT_FALSE(source->IsPlaying());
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

TEST_F(FaceTest, NewSentenceEndsThePreviousOne) {
    SpeakHalfASentence();
    // The new sentence takes 0.2 seconds. The rest of the previous one would take longer.
    face->SetBlendShapeValues(Sentence(5));
    app.RunFrame(0.3);
    EXPECT_FALSE(face->Speaking());
}

}  // namespace
}  // namespace LOM::Moxel
