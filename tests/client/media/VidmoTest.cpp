#include <filesystem>

#include "client/media/vidmo/AudioVidmo.h"
#include "client/media/vidmo/Player.h"
#include "client/media/vidmo/PlayerVidmo.h"
#include "engine/base/Settings.h"
#include "engine/device/Files.h"
#include "engine/device/Folders.h"
#include "tests/client/media/FakeSdk.h"
#include "tests/engine/render/Stage.h"
#include "tests/engine/scene/Recorder.h"

namespace Telvo::Zuzi::QEL::MediaPlayer::Vidmo {
namespace {

using namespace ::Vidmo;
using engine::SceneObject;
using engine::test::Lines;
using testing::ElementsAre;
using testing::IsEmpty;

/// Fixture with a PlayerVidmo, which plays films with the media player in the device's SDK. That player is a
/// fake, and only does what the test says.
class VidmoTest : public engine::test::SceneTest {
protected:
    VidmoTest() {
        engine::Settings::Get().data = m_folder;
        screen = SceneObject::Create("Screen");
        player = screen->AddComponent<PlayerVidmo>();
        player->OnReady = [this] { heard.push_back("ready"); };
        player->OnEnd = [this] { heard.push_back("end"); };
        player->OnVideoFirstFrameReady = [this] { heard.push_back("first frame"); };
        player->OnVideoError = [this](int32_t code) { heard.push_back("error " + engine::ToText(code)); };
        app.RunFrame();
    }
    ~VidmoTest() override {
        std::filesystem::remove_all(m_folder);
        engine::Settings::Get() = {};
    }

    /// Loads a film, and lets the SDK's player open, prepare and start it, as a real one does by itself.
    FakeCloudPlayer& Begin(bool autoPlay = true) {
        player->autoPlay = autoPlay;
        player->Load("http://films/a.mp4");
        app.RunFrame();
        FakeCloudPlayer& cloud = sdk.Last();
        cloud.SetState(STATE_STARTED);
        SendReports(cloud, {MSG_PREPARED});
        cloud.TakeCalls();
        return cloud;
    }
    /// Sends these reports, then runs some frames, because each report is handled in a frame of its own.
    void SendReports(FakeCloudPlayer& cloud, std::initializer_list<int32_t> reports) {
        for (const int32_t report : reports) cloud.Report(report);
        for (int i = 0; i < 4; ++i) app.RunFrame();
    }
    /// Lets the SDK's player do what the client has asked for. Returns whether it plays afterwards.
    bool CarryOut(FakeCloudPlayer& cloud) {
        for (int i = 0; i < 4; ++i) {
            for (const std::string& call : cloud.TakeCalls()) {
                if (call == "pause") cloud.state = STATE_PAUSED;
                if (call == "start" || call.starts_with("seek")) cloud.state = STATE_STARTED;
            }
            app.RunFrame();
        }
        return cloud.state == STATE_STARTED;
    }

    FakeSdk sdk;
    SceneObject* screen;
    engine::Ref<PlayerVidmo> player;
    Lines heard;

private:
    const std::string m_folder = testing::TempDir() + "ostrel-vidmo-" + engine::ToText(getpid());
};

TEST_F(VidmoTest, AFilmWaitsAfterLoadingUnlessItShallPlay) {
    const struct {
        bool autoPlay;
        std::function<void()> meanwhile;
        bool waits;
    } cases[]{{false, [] {}, true},
              {true, [] {}, false},
              {false, [this] { player->Play(); }, false},
              {true, [this] { player->Pause(); }, true}};
    for (const auto& c : cases) {
        player->autoPlay = c.autoPlay;
        player->Load("http://films/a.mp4");
        app.RunFrame();
        FakeCloudPlayer& cloud = sdk.Last();
        EXPECT_THAT(cloud.TakeCalls(), ElementsAre("open http://films/a.mp4"));
        c.meanwhile();
        cloud.state = STATE_STARTED;
        SendReports(cloud, {MSG_PREPARED, MSG_VIDEO_RENDERING_START, MSG_AUDIO_RENDERING_START});
        EXPECT_EQ(!CarryOut(cloud), c.waits) << "case " << &c - cases;
        EXPECT_EQ(std::exchange(heard, {}), (Lines{"ready", "first frame"}));
    }
    // Pause() in OnReady must also stop a film that is about to start by itself.
    player->OnReady = [this] { player->Pause(); };
    player->Load("http://films/a.mp4");
    app.RunFrame();
    sdk.Last().state = STATE_PREPARED;
    SendReports(sdk.Last(), {MSG_PREPARED});
    sdk.Last().state = STATE_STARTED;
    EXPECT_FALSE(CarryOut(sdk.Last()));
}

TEST_F(VidmoTest, TheLastWishCounts) {
    using Wish = std::function<void()>;
    const Wish play = [this] { player->Play(); }, pause = [this] { player->Pause(); };
    const Wish frame = [this] { app.RunFrame(); };
    FakeCloudPlayer& cloud = Begin();
    const auto arrive = [&](int32_t state) { return Wish([&cloud, state] { cloud.state = state; }); };
    const struct {
        std::vector<Wish> wishes;
        bool plays;
    } cases[]{{{pause}, false},
              {{pause, play}, true},
              {{pause, frame, play}, true},
              {{pause, frame, play, pause}, false},
              // The second pause comes before the first one has taken effect.
              {{pause, frame, pause, arrive(STATE_PAUSED), frame, play}, true},
              {{pause, frame, arrive(STATE_PAUSED), frame, play, frame, pause}, false},
              {{pause, frame, arrive(STATE_PAUSED), frame, play, frame, pause, play}, true}};
    for (const auto& c : cases) {
        player->Play();
        ASSERT_TRUE(CarryOut(cloud));
        for (const Wish& wish : c.wishes) wish();
        EXPECT_EQ(CarryOut(cloud), c.plays) << "case " << &c - cases;
    }
}

TEST_F(VidmoTest, HiddenOrInTheBackgroundItHoldsOnAndGoesOnOnlyIfItRan) {
    const struct {
        const char* name;
        std::function<void()> hide, show;
    } ways[]{{"component", [this] { player->SetEnabled(false); }, [this] { player->SetEnabled(true); }},
             {"object", [this] { screen->SetActive(false); }, [this] { screen->SetActive(true); }},
             {"background", [this] { app.SetPaused(true); }, [this] { app.SetPaused(false); }}};
    FakeCloudPlayer& cloud = Begin();
    for (const auto& way : ways) {
        for (const bool ran : {true, false}) {
            for (const bool atOnce : {true, false}) {
                SCOPED_TRACE(engine::Format("{0}, ran {1}, at once {2}", way.name, ran, atOnce));
                player->Play();
                ASSERT_TRUE(CarryOut(cloud));
                if (!ran) player->Pause();
                // If `atOnce` is true, hide() is called before the SDK's player has carried out the client's
                // last call.
                atOnce ? app.RunFrame() : void(CarryOut(cloud));
                way.hide();
                EXPECT_FALSE(CarryOut(cloud));
                way.show();
                EXPECT_EQ(CarryOut(cloud), ran);
            }
        }
    }
    // Hide the screen while the application is in the background, and show it after the application has come
    // back.
    player->Play();
    ASSERT_TRUE(CarryOut(cloud));
    for (const size_t way : {2, 1}) ways[way].hide();
    for (const size_t way : {2, 1}) ways[way].show();
    EXPECT_TRUE(CarryOut(cloud));
}

TEST_F(VidmoTest, WhatIsPausedOrLoadedWhileHiddenDoesntStartWhenShown) {
    FakeCloudPlayer& cloud = Begin();
    player->SetEnabled(false);
    player->Pause();
    player->SetEnabled(true);
    EXPECT_FALSE(CarryOut(cloud));

    player->Play();
    ASSERT_TRUE(CarryOut(cloud));
    player->SetEnabled(false);
    player->autoPlay = false;
    player->Load("http://films/b.mp4");
    player->SetEnabled(true);
    app.RunFrame();
    FakeCloudPlayer& other = sdk.Last();
    EXPECT_THAT(other.TakeCalls(), ElementsAre("open http://films/b.mp4"));
    other.state = STATE_STARTED;
    SendReports(other, {MSG_PREPARED});
    EXPECT_FALSE(CarryOut(other));
}

TEST_F(VidmoTest, OfSeveralSeeksTheLastIsMadeAfterTheFirst) {
    FakeCloudPlayer& cloud = Begin();
    cloud.position = 20000;
    player->SeekTo(21000);
    EXPECT_THAT(cloud.TakeCalls(), IsEmpty()) << "it is there nearly";
    player->SeekTo(30000);
    player->SeekTo(40000);
    player->SeekTo(99000);
    EXPECT_EQ(player->GetCurrentPosition(), 30000) << "where it will be";
    EXPECT_THAT(cloud.TakeCalls(), ElementsAre("seek 30000"));
    cloud.position = 30000;
    SendReports(cloud, {MSG_SEEK_COMPLETE});
    EXPECT_THAT(cloud.TakeCalls(), ElementsAre("seek 60000")) << "the film's end";
    cloud.duration = 0;
    SendReports(cloud, {MSG_SEEK_COMPLETE});
    player->SeekTo(1);
    EXPECT_THAT(cloud.TakeCalls(), IsEmpty()) << "a live stream";

    player->Load("http://films/b.mp4");
    player->SeekTo(5000);
    app.RunFrame();
    sdk.Last().state = STATE_STARTED;
    SendReports(sdk.Last(), {MSG_PREPARED});
    EXPECT_THAT(sdk.Last().TakeCalls(), ElementsAre("open http://films/b.mp4", "seek 5000"));
}

TEST_F(VidmoTest, ASeekOutlivesItsPlayer) {
    player->autoPlay = true;
    player->Load("http://films/a.mp4");
    player->SeekTo(30000);
    const auto prepare = [&] {
        app.RunFrame();
        sdk.Last().state = STATE_PREPARED;
        SendReports(sdk.Last(), {MSG_PREPARED});
        EXPECT_THAT(sdk.Last().TakeCalls(), ElementsAre("open http://films/a.mp4", "seek 30000"));
    };
    prepare();
    // If the screen is hidden before the film has started, the client releases the SDK's player. The next
    // player gets the same seek.
    screen->SetActive(false);
    screen->SetActive(true);
    prepare();
    SendReports(sdk.Last(), {MSG_SEEK_COMPLETE});
    player->SeekTo(10000);
    EXPECT_THAT(sdk.Last().TakeCalls(), ElementsAre("seek 10000"));
}

TEST_F(VidmoTest, AtTheEndItPlaysAgainOrWaitsAtTheBeginning) {
    FakeCloudPlayer& cloud = Begin();
    // In such a short film, every position is near the beginning. Seeks to near positions are usually
    // skipped, but not the one that starts the film again.
    cloud.duration = cloud.position = 800;
    for (const bool play : {true, false, true}) {
        cloud.state = STATE_COMPLETED;
        SendReports(cloud, {MSG_COMPLETED});
        EXPECT_EQ(player->GetCurrentState(), MediaState::END);
        play ? player->Play() : player->Pause();
        EXPECT_THAT(cloud.calls, ElementsAre("seek 0"));
        EXPECT_EQ(CarryOut(cloud), play);
        SendReports(cloud, {MSG_SEEK_COMPLETE});
    }
}

TEST_F(VidmoTest, AShippedFilmIsCopiedAndOnlyTheLastOneIsOpened) {
    const std::string content = engine::folders::Persistent() + "/shipped";
    engine::Settings::Get().content = content;
    engine::files::Write(content + "/films/a.mp4", "moving");
    engine::files::Write(content + "/films/b.mp4", "pictures");
    const auto opened = [&] { return !sdk.Last().calls.empty(); };
    for (const char* name : {"a", "b"}) {
        player->Load(engine::Format("films/{0}.mp4", name));
        app.RunFrame();
    }
    ASSERT_TRUE(app.RunUntil([&] {
        // Play() in every frame must not keep the film from being opened.
        player->Play();
        return opened();
    }));
    const std::string copy = engine::folders::Persistent() + "/Data/b.mp4";
    EXPECT_THAT(sdk.Last().TakeCalls(), ElementsAre("open file://" + copy));
    EXPECT_EQ(engine::files::Read(copy), "pictures");

    // If the screen is hidden while the film is copied, the film is opened when the screen is shown again.
    player->Load("films/a.mp4");
    app.RunFrame();
    screen->SetActive(false);
    screen->SetActive(true);
    ASSERT_TRUE(app.RunUntil(opened));

    // A film that is opened while the application is in the background starts when the application comes
    // back.
    player->autoPlay = true;
    player->Load("films/b.mp4");
    app.RunFrame();
    app.SetPaused(true);
    ASSERT_TRUE(app.RunUntil(opened));
    sdk.Last().state = STATE_STARTED;
    SendReports(sdk.Last(), {MSG_PREPARED});
    EXPECT_FALSE(CarryOut(sdk.Last()));
    app.SetPaused(false);
    EXPECT_TRUE(CarryOut(sdk.Last()));
    heard.clear();

    player->Load("films/none.mp4");
    ASSERT_TRUE(app.RunUntil([&] { return !log.empty(); }));
    player->Load("films/..");
    ASSERT_TRUE(app.RunUntil([&] { return log.size() == 2; }));
    EXPECT_THAT(sdk.Last().TakeCalls(), IsEmpty());
    EXPECT_EQ(heard, (Lines{"error -1004", "error -1004"}));
}

TEST_F(VidmoTest, OptionsReachTheNextOpening) {
    player->SetAccurateSeek(true);
    player->SetMaxProbeSize(5000000000);
    EXPECT_THAT(sdk.Last().TakeCalls(),
                ElementsAre("option 4 enable-accurate-seek 0", "option 4 max-probe-size 5000000000"));
    player->LoadWithSeek("http://films/a.mp4", 7000);
    app.RunFrame();
    EXPECT_EQ(sdk.players->size(), 1u) << "an unused player keeps its options";
    const auto opened = ElementsAre("option 4 seek-at-start 7000", "open http://films/a.mp4");
    EXPECT_THAT(sdk.Last().TakeCalls(), opened);
    // If the screen is hidden while the film is being prepared, the film still begins at seven seconds
    // afterwards. Another film begins at its start.
    sdk.Last().state = STATE_ASYNC_PREPARING;
    screen->SetActive(false);
    screen->SetActive(true);
    app.RunFrame();
    EXPECT_THAT(sdk.Last().TakeCalls(), opened);
    player->LoadWithSeek("http://films/a.mp4", 7000);
    player->Load("http://films/b.mp4");
    app.RunFrame();
    EXPECT_THAT(sdk.Last().TakeCalls(), ElementsAre("open http://films/b.mp4"));

    const auto sound = SceneObject::Create("Sound")->AddComponent<AudioVidmo>();
    sound->Load("http://films/a.mp4");
    app.RunFrame();
    EXPECT_THAT(sdk.Last().TakeCalls(), ElementsAre("option 4 vn 1", "open http://films/a.mp4"));
}

TEST_F(VidmoTest, ErrorsCountOnceThePlayerHasFailed) {
    FakeCloudPlayer& cloud = Begin();
    heard.clear();
    const auto fail = [&](int32_t what, int32_t extra) {
        cloud.onError.Call("onError", engine::JavaObject(), what, extra);
        app.RunFrame();
    };
    fail(-1004, 0);
    cloud.state = STATE_ERROR;
    fail(-10000, 123);
    fail(-1004, 0);
    EXPECT_EQ(heard, (Lines{"error 123", "error -1004"}));
}

TEST_F(VidmoTest, AStoppedPlayerIsReleasedAndNotHeardAgain) {
    const std::shared_ptr<FakeCloudPlayer> cloud = (Begin(), sdk.players->back());
    OrbixVidmo other;
    EXPECT_EQ(other.GetStatus(), STATE_IDLE);
    sdk.Last().Report(1);
    sdk.Last().Report(2);
    EXPECT_EQ(other.GetInfo(), 1);
    EXPECT_EQ(other.GetInfo(), 2);
    EXPECT_EQ(other.GetInfo(), 0);
    other.Stop();
    EXPECT_EQ(other.GetStatus(), -1);
    EXPECT_EQ(other.GetErrorCode(), 0);
    EXPECT_FALSE(other.GetSEI());

    heard.clear();
    cloud->Report(MSG_COMPLETED);
    player->Stop();
    EXPECT_THAT(cloud->TakeCalls(), ElementsAre("stop", "release"));
    cloud->Report(MSG_COMPLETED);
    app.RunFrame();
    EXPECT_THAT(heard, IsEmpty());
    player->OnReady = [&] { screen->Destroy(); };
    player->Play();
    app.RunFrame();
    SendReports(sdk.Last(), {MSG_PREPARED});
    EXPECT_FALSE(player);
    EXPECT_THAT(log, IsEmpty());
}

TEST_F(VidmoTest, TheListenerHearsWhereTheScreenIs) {
    FakeCloudPlayer& cloud = Begin();
    SendReports(cloud, {MSG_VIDEO_RENDERING_START});
    SceneObject* ear = SceneObject::Create("Ear");
    player->SetWanosTargetTransform(&ear->Transform());
    const struct {
        engine::Vector3 place, turned;
        float yaw, pitch;
    } cases[]{{{1, 1, 1}, {}, 135, -45}, {{1, 1, 1}, {10, 90, 0}, 225, -35}, {{0, 0, -2}, {}, 0, 0}};
    for (const auto& c : cases) {
        ear->Transform().SetPosition(c.place);
        ear->Transform().SetEuler(c.turned);
        app.RunFrame();
        EXPECT_NEAR(cloud.yaw, c.yaw, 0.01f);
        EXPECT_NEAR(cloud.pitch, c.pitch, 0.01f);
    }
}

/// Tests ::Vidmo::Player, the component that scenes contain.
TEST_F(VidmoTest, ALiveStreamIsOpenedAnewAfterAPause) {
    const auto placed = SceneObject::Create("Placed")->AddComponent<::Vidmo::Player>();
    placed->isExternalTex = false;
    app.RunFrame();
    placed->OpenUrl("http://live");
    std::shared_ptr<FakeCloudPlayer> cloud = sdk.players->back();
    cloud->duration = 0;
    cloud->state = STATE_STARTED;
    EXPECT_EQ(placed->SetYawAndPitch(370, 0), -1);
    EXPECT_EQ(placed->SetYawAndPitch(10, -91), -1);
    EXPECT_EQ(cloud->yaw, -1);
    cloud->TakeCalls();
    placed->SetEnabled(false);
    EXPECT_THAT(cloud->TakeCalls(), ElementsAre("stop", "release"));
    placed->SetEnabled(true);
    EXPECT_THAT(sdk.Last().TakeCalls(), ElementsAre("option 4 vn 0", "open http://live"));

    cloud = sdk.players->back();
    cloud->state = STATE_PAUSED;
    placed->SetEnabled(false);
    placed->SetEnabled(true);
    EXPECT_THAT(cloud->TakeCalls(), IsEmpty()) << "its user has paused it";
}

/// Fixture that draws with the graphics card, because the SDK delivers video frames as textures.
using SurfaceTest = Stage;

TEST_F(SurfaceTest, EachRequestReachesItsOwnPlayer) {
    FakeSdk sdk;
    std::vector<engine::Ref<PlayerVidmo>> players;
    for (const char* url : {"http://a", "http://b", "http://c"}) {
        players.emplace_back(SceneObject::Create("Screen")->AddComponent<PlayerVidmo>());
        players.back()->url = url;
        players.back()->autoPlay = true;
    }
    const auto texture = engine::Asset<engine::Texture>::Make(4, 2);
    texture->SetPixels(0, 1, 4, 1, std::vector<engine::Colour>(4, Red));
    app.RunFrame();
    for (size_t i = 0; i < 3; ++i) {
        const Lines calls = sdk.players->at(i)->TakeCalls();
        EXPECT_THAT(calls, ElementsAre(engine::Format("open {0}", players[i]->url), "surface"));
    }

    FakeCloudPlayer& cloud = *sdk.players->front();
    cloud.texture = static_cast<int32_t>(texture->Native());
    cloud.width = 4;
    cloud.height = 2;
    cloud.Report(MSG_VIDEO_RENDERING_START);
    const engine::MeshRenderer* thing = Put(Quad(2), Plain(engine::Colour::White()));
    players[0]->targets = {&thing->Owner()};
    for (int i = 0; i < 3; ++i) app.RunFrame();
    EXPECT_EQ(Seen(0, 0.6f), 'r') << "the film's upper half";
    EXPECT_EQ(Seen(0, -0.6f), 'k');
    EXPECT_FALSE(players[1]->GetVideoTexture());
}

}  // namespace
}  // namespace Telvo::Zuzi::QEL::MediaPlayer::Vidmo
