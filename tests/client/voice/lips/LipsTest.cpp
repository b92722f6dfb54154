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

JsonData Agent(double jaw, size_t samples = 640) {
    JsonData agent;
    agent["audio"] = engine::ToBase64(std::string(44 + samples * 2, 'a'));
    agent["values"]["jawOpen"] = jaw;
    agent["values"]["tongueOut"] = 1;
    return agent;
}

std::string Frame(const JsonData& agent, bool initial, bool last, int64_t size = 1) {
    JsonData body;
    body["initial"] = initial;
    if (initial) body["frame_size"] = size;
    body["frame"]["animation"]["agent"] = agent;
    body["last"] = last;
    return Message("THREEJS", body);
}

class LipsTest : public engine::test::SceneTest {
protected:
    LipsTest() {
        server.OnSocket("/digitalhuman-ws", [this](const Request&, Socket socket) {
            socket.OnMessage([this, socket](const std::string& text, bool) {
                const JsonData message = JsonData::Parse(text);
                const std::string action = message.At("action").AsText();
                {
                    std::lock_guard lock(mutex);
                    got.push_back(action + message.GetValue("body", ""));
                }
                if (action == "CONNECT") socket.SendText(R"({"action":"CONNECT","message":"success"})");
                if (action == "TEXT_RENDER" && answer)
                    answer(socket, JsonData::Parse(message.At("body").AsText()).At("text").AsText());
            });
        });
        server.Start();
        lips = std::make_shared<WebSocketOfVTA>("ws" + server.Url("").substr(4), "id", "key");
        lips->LasthAction += [this](const WebSocketOfVTA::Sentence& sentence) { heard.push_back(sentence); };
    }
    ~LipsTest() override { lips = nullptr; }

    void Step(double seconds = 0) {
        app.RunFrame(seconds);
        Ivra::UpdateManager::GetInstance().RunCallBack();
    }
    bool Await(const std::function<bool()>& done) {
        for (int i = 0; i < 5000; ++i) {
            if (done()) return true;
            Step();
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        }
        return false;
    }
    Lines Got() {
        std::lock_guard lock(mutex);
        return got;
    }

    outside::LocalServer server;
    std::mutex mutex;
    Lines got;
    std::function<void(const Socket& socket, const std::string& text)> answer;
    std::shared_ptr<WebSocketOfVTA> lips;
    std::vector<WebSocketOfVTA::Sentence> heard;
};

TEST_F(LipsTest, ASentenceIsAskedForOnce) {
    answer = [](const Socket& socket, const std::string& text) {
        // Send fragments of one byte, so that some end inside a character.
        const std::string subtitle = Subtitle(text);
        for (size_t i = 0; i < subtitle.size(); ++i)
            socket.SendText(subtitle.substr(i, 1), i + 1 == subtitle.size());
        socket.SendText(Frame(Agent(0.25), true, false, 2));
        socket.SendText(Frame(Agent(7, 0), false, true));
    };
    lips->Send("你好", GenderType::Female);
    lips->Send("你好", GenderType::Male);
    ASSERT_TRUE(Await([&] { return heard.size() == 2; }));
    EXPECT_THAT(Got(), ElementsAre(R"(CONNECT{"appId":"id","appKey":"key"})",
                                   R"(TEXT_RENDER{"text":"你好","per":4117})",
                                   R"(TEXT_RENDER{"text":"你好","per":106})"));
    EXPECT_EQ(heard[0]->Content, "你好");
    EXPECT_EQ(heard[0]->AudioClipMV->Frames(), 640u);
    EXPECT_THAT(heard[0]->BsValues, ElementsAre(BlendShapesData::Face{{BlendShapeName::JawOpen, 0.25f}},
                                                BlendShapesData::Face{{BlendShapeName::JawOpen, 1.0f}}));
    lips->Send("你好", GenderType::Male);
    lips->Send("你好", GenderType::Female);
    ASSERT_EQ(heard.size(), 4u) << "at once";
    EXPECT_EQ(heard[2], heard[1]);
    EXPECT_EQ(heard[3], heard[0]);
    EXPECT_EQ((*lips)["你好_male"], heard[1]);
    EXPECT_EQ(Got().size(), 3u);
    for (const std::string& line : log) EXPECT_THAT(line, testing::Not(testing::HasSubstr("你好")));
}

TEST_F(LipsTest, EachRequestGetsItsOwnSentence) {
    answer = [](const Socket& socket, const std::string& text) {
        if (text == "old" || text == "lost") return;
        // The service sends the sentence "old" only when "new" is requested, and never sends "lost".
        for (const std::string& each : text == "new" ? Lines{"old", "new"} : Lines{text}) {
            socket.SendText(Subtitle(each));
            socket.SendText(Frame(Agent(1), true, true));
        }
    };
    const auto ask = [&](const std::string& text) {
        return lips->Send(text, GenderType::Female).WithTimeout(10);
    };
    const auto old = ask("old"), lost = ask("lost");
    const auto next = ask("new");
    ASSERT_TRUE(Await([&] { return !next->KeepWaiting(); }));
    EXPECT_EQ((*next->Result())->Content, "new");
    EXPECT_EQ((*old->Result())->Content, "old");
    EXPECT_FALSE(lost->KeepWaiting());

    // The cache has room for 30 sentences, so the next 30 replace all earlier ones.
    for (int i = 0; i < 30; ++i) {
        const auto more = ask(engine::ToText(i));
        ASSERT_TRUE(Await([&] { return !more->KeepWaiting(); }));
    }
    EXPECT_FALSE((*lips)["new_female"]);
    EXPECT_TRUE((*lips)["0_female"]);
}

TEST_F(LipsTest, WhatIsCutOffOrNonsenseIsNeverSpoken) {
    std::atomic<int> asked = 0;
    answer = [&](const Socket& socket, const std::string& text) {
        socket.SendText(Frame(Agent(1), false, true));
        socket.SendText(R"({"action":"HEART_BEAT"})");
        socket.SendText(Subtitle(text));
        socket.SendText(Frame(Agent(1), true, false, int64_t{1} << 60));
        if (++asked == 1) return socket.Close();
        if (asked == 2) return socket.SendText("nonsense");
        socket.SendText(Frame(Agent(1), false, true));
    };
    for (int i = 1; i <= 2; ++i) {
        lips->Send("a", GenderType::Female);
        ASSERT_TRUE(Await([&] { return asked == i && lips->State() != engine::SocketState::Open; }));
        EXPECT_TRUE(heard.empty());
    }
    lips->Send("a", GenderType::Female);
    ASSERT_TRUE(Await([&] { return !heard.empty(); }));
    EXPECT_EQ(asked, 3);
    EXPECT_EQ(heard[0]->Length(), 2u);
}

TEST_F(LipsTest, TheLineIsKeptAndTriedAgainEverLater) {
    bool admitted = false;
    lips->AuthAction += [&](bool succeeded) { admitted = succeeded; };
    ASSERT_TRUE(Await([&] { return Got().size() == 1; })) << "without being asked";
    ASSERT_TRUE(Await([&] { return admitted; }));
    Step(10.1);
    ASSERT_TRUE(Await([&] { return Got().size() == 2; }));
    EXPECT_EQ(Got()[1], "HEART_BEAT");

    server.AddFault("/digitalhuman-ws", {.status = 500});
    lips->Abort();
    size_t tries = server.Requests().size();
    for (const double pause : {10, 1, 2, 4}) {
        Step(pause - 0.1);
        for (int i = 0; i < 20; ++i) Step();
        EXPECT_EQ(server.Requests().size(), tries) << "before " << pause << " seconds";
        Step(0.2);
        ++tries;
        ASSERT_TRUE(Await(
            [&] { return server.Requests().size() == tries && lips->State() == engine::SocketState::None; }));
    }
    const auto sentence = lips->Send("a", GenderType::Female).WithTimeout(10);
    EXPECT_TRUE(Await([&] { return server.Requests().size() == tries + 1; })) << "a user doesn't wait";
    EXPECT_TRUE(Await([&] { return !sentence->KeepWaiting(); })) << "nor for what can't come any more";
}

// ---- The face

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
    }
    ~FaceTest() override {
        engine::audio::Stop();
        engine::Settings::Get() = {};
    }
    /// Returns a sentence whose n-th frame opens the jaw by n hundredths.
    static std::shared_ptr<const BlendShapesData> Sentence(int frames) {
        const auto sentence = std::make_shared<BlendShapesData>("a");
        for (int i = 0; i < frames; ++i) sentence->AddFrame(Agent(i / 100.0));
        sentence->MergeVoiceByPCM();
        return sentence;
    }
    float Weight(BlendShapeName shape) const {
        return renderer->BlendShapeWeight(static_cast<size_t>(shape));
    }
    float Jaw() const { return std::round(Weight(BlendShapeName::JawOpen)); }
    bool Smiles() const { return Weight(BlendShapeName::MouthSmileLeft) == 20; }

    SceneObject* head = SceneObject::Create("Head");
    engine::SkinnedMeshRenderer* renderer;
    VoiceExpression* face;
};

TEST_F(FaceTest, AFaceFollowsTheTime) {
    EXPECT_TRUE(Smiles());
    face->SetBlendShapeValues(Sentence(10));
    EXPECT_TRUE(head->GetComponent<engine::AudioSource>()->IsPlaying());
    std::vector<float> jaws;
    // The face is updated at the end of each frame, here at 0.01, 0.05, 0.07, 0.19 and 0.4 seconds.
    for (const double step : {0.01, 0.04, 0.02, 0.12}) {
        app.RunFrame(step);
        jaws.push_back(Jaw());
    }
    EXPECT_THAT(jaws, ElementsAre(0, 1, 2, 5));
    EXPECT_TRUE(face->Speaking());
    app.RunFrame(0.21);
    EXPECT_FALSE(face->Speaking());
    EXPECT_TRUE(Smiles());
}

TEST_F(FaceTest, WhoeverIsInterruptedClosesTheMouth) {
    const auto source = head->GetComponent<engine::AudioSource>();
    const auto speak = [&] {
        face->SetBlendShapeValues(Sentence(50));
        app.RunFrame(0.8);
        EXPECT_EQ(Jaw(), 20);
    };
    speak();
    face->SetBlendShapeValues(std::make_shared<BlendShapesData>());
    EXPECT_EQ(Jaw(), 0);
    EXPECT_FALSE(face->Speaking() || source->IsPlaying());
    speak();
    head->SetActive(false);
    EXPECT_EQ(Jaw(), 0);
    head->SetActive(true);
    app.RunFrame(0.1);
    EXPECT_FALSE(face->Speaking() || source->IsPlaying());
    EXPECT_TRUE(Smiles());
    speak();
    face->SetBlendShapeValues(Sentence(5));
    app.RunFrame(0.3);
    EXPECT_FALSE(face->Speaking()) << "the first one is over too";
}

}  // namespace
}  // namespace LOM::Moxel
