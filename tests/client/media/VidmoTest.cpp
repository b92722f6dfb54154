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
        player->OnReady = [this] { events.push_back("ready"); };
        player->OnEnd = [this] { events.push_back("end"); };
        player->OnVideoFirstFrameReady = [this] { events.push_back("first frame"); };
        player->OnVideoError = [this](int32_t code) { events.push_back("error " + engine::ToText(code)); };
        app.RunFrame();
    }
    ~VidmoTest() override {
        std::filesystem::remove_all(m_folder);
        engine::Settings::Get() = {};
    }

    /// Loads a film, and lets the SDK's player open, prepare and start it, as a real one does by itself.
    FakeCloudPlayer& StartFilm() {
        player->autoPlay = true;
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
    bool PlaysAfterCarryingOutCalls(FakeCloudPlayer& cloud) {
        for (int i = 0; i < 4; ++i) {
            for (const std::string& call : cloud.TakeCalls()) {
                if (call == "pause") cloud.state = STATE_PAUSED;
                if (call == "start" || call.starts_with("seek")) cloud.state = STATE_STARTED;
            }
            app.RunFrame();
        }
        return cloud.state == STATE_STARTED;
    }

    /// Adds the films "films/a.mp4" and "films/b.mp4" to the shipped files.
    static void ShipFilms() {
        const std::string content = engine::folders::Persistent() + "/shipped";
        engine::Settings::Get().content = content;
        engine::files::Write(content + "/films/a.mp4", "moving");
        engine::files::Write(content + "/films/b.mp4", "pictures");
    }
    /// Returns whether the client has opened a film with the SDK's latest player.
    bool HasOpenedFilm() {
        return std::ranges::any_of(sdk.Last().calls,
                                   [](const auto& call) { return call.starts_with("open "); });
    }

    FakeSdk sdk;
    SceneObject* screen;
    engine::Ref<PlayerVidmo> player;
    /// The player's events, for example "ready" or "error 123".
    Lines events;

private:
    const std::string m_folder = testing::TempDir() + "ostrel-vidmo-" + engine::ToText(getpid());
};

TEST_F(VidmoTest, LoadedFilmPlaysOnlyIfRequested) {
    const struct {
        const char* what;
        bool autoPlay;
        std::function<void()> callWhileLoading;
        bool plays;
    } cases[]{{"no request", false, [] {}, false},
              {"autoPlay", true, [] {}, true},
              {"Play() while loading", false, [this] { player->Play(); }, true},
              {"autoPlay, but Pause() while loading", true, [this] { player->Pause(); }, false}};
    for (const auto& c : cases) {
        player->autoPlay = c.autoPlay;
        player->Load("http://films/a.mp4");
        app.RunFrame();
        FakeCloudPlayer& cloud = sdk.Last();
        EXPECT_THAT(cloud.TakeCalls(), ElementsAre("open http://films/a.mp4")) << c.what;
        c.callWhileLoading();

        // The SDK's player starts every film by itself.
        cloud.state = STATE_STARTED;
        SendReports(cloud, {MSG_PREPARED, MSG_VIDEO_RENDERING_START, MSG_AUDIO_RENDERING_START});
        EXPECT_EQ(PlaysAfterCarryingOutCalls(cloud), c.plays) << c.what;
        EXPECT_EQ(std::exchange(events, {}), (Lines{"ready", "first frame"})) << c.what;
    }
}

TEST_F(VidmoTest, PauseInOnReadyStopsFilmWithAutoPlay) {
    player->autoPlay = true;
    player->OnReady = [this] { player->Pause(); };
    player->Load("http://films/a.mp4");
    app.RunFrame();
    sdk.Last().state = STATE_PREPARED;
    SendReports(sdk.Last(), {MSG_PREPARED});
    sdk.Last().state = STATE_STARTED;
    EXPECT_FALSE(PlaysAfterCarryingOutCalls(sdk.Last()));
}

TEST_F(VidmoTest, LastCallOfPlayOrPauseDecides) {
    using Step = std::function<void()>;
    const Step play = [this] { player->Play(); }, pause = [this] { player->Pause(); };
    const Step frame = [this] { app.RunFrame(); };
    FakeCloudPlayer& cloud = StartFilm();
    // The SDK's player carries out a call of pause() only in this step.
    const Step takeEffect = [&cloud] { cloud.state = STATE_PAUSED; };
    const struct {
        std::vector<Step> steps;
        bool plays;
    } cases[]{{{pause}, false},
              {{pause, play}, true},
              {{pause, frame, play}, true},
              {{pause, frame, play, pause}, false},
              // The second pause comes before the first one has taken effect.
              {{pause, frame, pause, takeEffect, frame, play}, true},
              // The film is paused and resumes. The next pause comes before that has taken effect.
              {{pause, frame, takeEffect, frame, play, frame, pause}, false},
              {{pause, frame, takeEffect, frame, play, frame, pause, play}, true}};
    for (const auto& c : cases) {
        player->Play();
        ASSERT_TRUE(PlaysAfterCarryingOutCalls(cloud));
        for (const Step& step : c.steps) step();
        EXPECT_EQ(PlaysAfterCarryingOutCalls(cloud), c.plays) << "case " << &c - cases;
    }
}

TEST_F(VidmoTest, FilmPausesWhileHiddenAndResumesOnlyIfItWasPlaying) {
    const struct {
        const char* name;
        std::function<void()> hide, show;
    } ways[]{
        {"component disabled", [this] { player->SetEnabled(false); }, [this] { player->SetEnabled(true); }},
        {"object inactive", [this] { screen->SetActive(false); }, [this] { screen->SetActive(true); }},
        {"application in the background", [this] { app.SetPaused(true); }, [this] { app.SetPaused(false); }}};
    FakeCloudPlayer& cloud = StartFilm();
    for (const auto& way : ways) {
        for (const bool wasPlaying : {true, false}) {
            // `atOnce`: whether the film is hidden before the SDK's player has carried out the client's last
            // call.
            for (const bool atOnce : {true, false}) {
                SCOPED_TRACE(
                    engine::Format("{0}, was playing {1}, at once {2}", way.name, wasPlaying, atOnce));
                player->Play();
                ASSERT_TRUE(PlaysAfterCarryingOutCalls(cloud));
                if (!wasPlaying) player->Pause();
                if (atOnce)
                    app.RunFrame();
                else
                    PlaysAfterCarryingOutCalls(cloud);

                way.hide();
                EXPECT_FALSE(PlaysAfterCarryingOutCalls(cloud));
                way.show();
                EXPECT_EQ(PlaysAfterCarryingOutCalls(cloud), wasPlaying);
            }
        }
    }

    // Hide the screen while the application is in the background, and show it after the application has come
    // back.
    player->Play();
    ASSERT_TRUE(PlaysAfterCarryingOutCalls(cloud));
    app.SetPaused(true);
    screen->SetActive(false);
    app.SetPaused(false);
    screen->SetActive(true);
    EXPECT_TRUE(PlaysAfterCarryingOutCalls(cloud));
}

TEST_F(VidmoTest, FilmThatWasPausedOrLoadedWhileHiddenStaysPausedWhenShown) {
    FakeCloudPlayer& cloud = StartFilm();
    player->SetEnabled(false);
    player->Pause();
    player->SetEnabled(true);
    EXPECT_FALSE(PlaysAfterCarryingOutCalls(cloud));

    // Load another film while this one is hidden.
    player->Play();
    ASSERT_TRUE(PlaysAfterCarryingOutCalls(cloud));
    player->SetEnabled(false);
    player->autoPlay = false;
    player->Load("http://films/b.mp4");
    player->SetEnabled(true);
    app.RunFrame();
    FakeCloudPlayer& next = sdk.Last();
    EXPECT_THAT(next.TakeCalls(), ElementsAre("open http://films/b.mp4"));
    next.state = STATE_STARTED;
    SendReports(next, {MSG_PREPARED});
    EXPECT_FALSE(PlaysAfterCarryingOutCalls(next));
}

TEST_F(VidmoTest, SeeksDuringASeekWaitAndOnlyTheLastOneIsMade) {
    // The film is 60 seconds long. A seek by one second is skipped, because that is near.
    FakeCloudPlayer& cloud = StartFilm();
    cloud.position = 20000;
    player->SeekTo(21000);
    EXPECT_THAT(cloud.TakeCalls(), IsEmpty());

    // During a seek, the position is where the film will be.
    player->SeekTo(30000);
    player->SeekTo(40000);
    player->SeekTo(99000);
    EXPECT_EQ(player->GetCurrentPosition(), 30000);
    EXPECT_THAT(cloud.TakeCalls(), ElementsAre("seek 30000"));

    // The last seek leads to the film's end.
    cloud.position = 30000;
    SendReports(cloud, {MSG_SEEK_COMPLETE});
    EXPECT_THAT(cloud.TakeCalls(), ElementsAre("seek 60000"));

    // A live stream has no duration, and no seeks.
    cloud.duration = 0;
    SendReports(cloud, {MSG_SEEK_COMPLETE});
    player->SeekTo(1);
    EXPECT_THAT(cloud.TakeCalls(), IsEmpty());
}

TEST_F(VidmoTest, SeekBeforeTheFilmIsOpenIsMadeOnceItIsPrepared) {
    StartFilm();
    player->Load("http://films/b.mp4");
    player->SeekTo(5000);
    app.RunFrame();
    sdk.Last().state = STATE_STARTED;
    SendReports(sdk.Last(), {MSG_PREPARED});
    EXPECT_THAT(sdk.Last().TakeCalls(), ElementsAre("open http://films/b.mp4", "seek 5000"));
}

TEST_F(VidmoTest, SeekIsRepeatedIfTheScreenWasHiddenMeanwhile) {
    player->autoPlay = true;
    player->Load("http://films/a.mp4");
    player->SeekTo(30000);
    const auto expectOpenAndSeek = [&] {
        app.RunFrame();
        sdk.Last().state = STATE_PREPARED;
        SendReports(sdk.Last(), {MSG_PREPARED});
        EXPECT_THAT(sdk.Last().TakeCalls(), ElementsAre("open http://films/a.mp4", "seek 30000"));
    };
    expectOpenAndSeek();

    // If the screen is hidden before the film has started, the client releases the SDK's player. The next
    // player gets the same seek.
    screen->SetActive(false);
    screen->SetActive(true);
    expectOpenAndSeek();

    // After that seek, the next one is made at once.
    SendReports(sdk.Last(), {MSG_SEEK_COMPLETE});
    player->SeekTo(10000);
    EXPECT_THAT(sdk.Last().TakeCalls(), ElementsAre("seek 10000"));
}

TEST_F(VidmoTest, PlayOrPauseAfterTheEndGoesBackToTheBeginning) {
    FakeCloudPlayer& cloud = StartFilm();
    // In such a short film, every position is near the beginning. Seeks to near positions are usually
    // skipped, but not the one that starts the film again.
    cloud.duration = cloud.position = 800;
    for (const bool play : {true, false, true}) {
        cloud.state = STATE_COMPLETED;
        SendReports(cloud, {MSG_COMPLETED});
        EXPECT_EQ(player->GetCurrentState(), MediaState::END);
        play ? player->Play() : player->Pause();
        EXPECT_THAT(cloud.calls, ElementsAre("seek 0"));
        EXPECT_EQ(PlaysAfterCarryingOutCalls(cloud), play);
        SendReports(cloud, {MSG_SEEK_COMPLETE});
    }
}

TEST_F(VidmoTest, ShippedFilmIsCopiedAndOnlyTheLastOneIsOpened) {
    ShipFilms();
    player->Load("films/a.mp4");
    app.RunFrame();
    player->Load("films/b.mp4");
    app.RunFrame();
    ASSERT_TRUE(app.RunUntil([&] {
        // Play() in every frame must not keep the film from being opened.
        player->Play();
        return HasOpenedFilm();
    }));
    const std::string copy = engine::folders::Persistent() + "/Data/b.mp4";
    EXPECT_THAT(sdk.Last().TakeCalls(), ElementsAre("open file://" + copy));
    EXPECT_EQ(engine::files::Read(copy), "pictures");
}

TEST_F(VidmoTest, ShippedFilmIsOpenedAlthoughTheScreenWasHiddenWhileItWasCopied) {
    ShipFilms();
    player->Load("films/a.mp4");
    app.RunFrame();
    screen->SetActive(false);
    screen->SetActive(true);
    ASSERT_TRUE(app.RunUntil([&] { return HasOpenedFilm(); }));
}

TEST_F(VidmoTest, FilmThatIsOpenedInTheBackgroundStartsWhenTheApplicationComesBack) {
    ShipFilms();
    player->autoPlay = true;
    player->Load("films/b.mp4");
    app.RunFrame();
    app.SetPaused(true);
    ASSERT_TRUE(app.RunUntil([&] { return HasOpenedFilm(); }));
    sdk.Last().state = STATE_STARTED;
    SendReports(sdk.Last(), {MSG_PREPARED});
    EXPECT_FALSE(PlaysAfterCarryingOutCalls(sdk.Last()));
    app.SetPaused(false);
    EXPECT_TRUE(PlaysAfterCarryingOutCalls(sdk.Last()));
}

TEST_F(VidmoTest, MissingShippedFilmRaisesAnError) {
    ShipFilms();
    player->Load("films/none.mp4");
    ASSERT_TRUE(app.RunUntil([&] { return !log.empty(); }));
    player->Load("films/..");
    ASSERT_TRUE(app.RunUntil([&] { return log.size() == 2; }));
    EXPECT_THAT(sdk.Last().TakeCalls(), IsEmpty());
    // The SDK's code for a film that can't be found.
    EXPECT_EQ(events, (Lines{"error -1004", "error -1004"}));
}

TEST_F(VidmoTest, OptionsAndStartPositionApplyToTheNextFilm) {
    // 4 is the SDK's category for options of the player. For "enable-accurate-seek", 0 means accurate.
    player->SetAccurateSeek(true);
    player->SetMaxProbeSize(5000000000);
    EXPECT_THAT(sdk.Last().TakeCalls(),
                ElementsAre("option 4 enable-accurate-seek 0", "option 4 max-probe-size 5000000000"));

    // The film is opened with the same player of the SDK, which has these options.
    player->LoadWithSeek("http://films/a.mp4", 7000);
    app.RunFrame();
    EXPECT_EQ(sdk.players->size(), 1u);
    const auto openedAtSevenSeconds = ElementsAre("option 4 seek-at-start 7000", "open http://films/a.mp4");
    EXPECT_THAT(sdk.Last().TakeCalls(), openedAtSevenSeconds);

    // If the screen is hidden while the film is being prepared, the film still begins at seven seconds
    // afterwards.
    sdk.Last().state = STATE_ASYNC_PREPARING;
    screen->SetActive(false);
    screen->SetActive(true);
    app.RunFrame();
    EXPECT_THAT(sdk.Last().TakeCalls(), openedAtSevenSeconds);

    // Another film begins at its start.
    player->LoadWithSeek("http://films/a.mp4", 7000);
    player->Load("http://films/b.mp4");
    app.RunFrame();
    EXPECT_THAT(sdk.Last().TakeCalls(), ElementsAre("open http://films/b.mp4"));
}

TEST_F(VidmoTest, AudioPlayerOpensFilmWithoutItsVideo) {
    const auto sound = SceneObject::Create("Sound")->AddComponent<AudioVidmo>();
    sound->Load("http://films/a.mp4");
    app.RunFrame();
    // The option "vn" turns the video off.
    EXPECT_THAT(sdk.Last().TakeCalls(), ElementsAre("option 4 vn 1", "open http://films/a.mp4"));
}

TEST_F(VidmoTest, ErrorIsReportedOnlyIfThePlayerHasFailed) {
    FakeCloudPlayer& cloud = StartFilm();
    events.clear();
    const auto fail = [&](int32_t what, int32_t extra) {
        cloud.onError.Call("onError", engine::JavaObject(), what, extra);
        app.RunFrame();
    };

    // The film goes on after this error.
    fail(-1004, 0);

    // After these, it doesn't. With -10000, the second number is the error's code.
    cloud.state = STATE_ERROR;
    fail(-10000, 123);
    fail(-1004, 0);
    EXPECT_EQ(events, (Lines{"error 123", "error -1004"}));
}

TEST_F(VidmoTest, SdkReportsAreReturnedInOrderUntilStop) {
    OrbixVidmo vidmo;
    EXPECT_EQ(vidmo.GetStatus(), STATE_IDLE);
    sdk.Last().Report(1);
    sdk.Last().Report(2);
    EXPECT_EQ(vidmo.GetInfo(), 1);
    EXPECT_EQ(vidmo.GetInfo(), 2);
    // 0 means that there is no further report.
    EXPECT_EQ(vidmo.GetInfo(), 0);

    vidmo.Stop();
    EXPECT_EQ(vidmo.GetStatus(), -1);
    EXPECT_EQ(vidmo.GetErrorCode(), 0);
    EXPECT_FALSE(vidmo.GetSEI());
}

TEST_F(VidmoTest, StoppedPlayerIsReleasedAndItsLastReportsAreIgnored) {
    StartFilm();
    const std::shared_ptr<FakeCloudPlayer> cloud = sdk.players->back();
    events.clear();
    // One report arrives just before Stop(), so that no frame has handled it, and one afterwards.
    cloud->Report(MSG_COMPLETED);
    player->Stop();
    EXPECT_THAT(cloud->TakeCalls(), ElementsAre("stop", "release"));
    cloud->Report(MSG_COMPLETED);
    app.RunFrame();
    EXPECT_THAT(events, IsEmpty());
}

TEST_F(VidmoTest, ScreenCanBeDestroyedInOnReady) {
    StartFilm();
    player->Stop();
    player->OnReady = [&] { screen->Destroy(); };
    player->Play();
    app.RunFrame();
    SendReports(sdk.Last(), {MSG_PREPARED});
    EXPECT_FALSE(player);
    EXPECT_THAT(log, IsEmpty());
}

TEST_F(VidmoTest, DirectionOfSoundFollowsTheListener) {
    FakeCloudPlayer& cloud = StartFilm();
    SendReports(cloud, {MSG_VIDEO_RENDERING_START});
    SceneObject* listener = SceneObject::Create("Listener");
    player->SetWanosTargetTransform(&listener->Transform());
    // The screen is at the origin. All angles are in degrees.
    const struct {
        engine::Vector3 position, angles;
        float yaw, pitch;
    } cases[]{// Beside, above and in front of the screen.
              {{1, 1, 1}, {}, 135, -45},
              // There, but looking 10 degrees down and turned by 90 degrees: this is added to the direction.
              {{1, 1, 1}, {10, 90, 0}, 225, -35},
              // Right behind the screen and looking at it.
              {{0, 0, -2}, {}, 0, 0}};
    for (const auto& c : cases) {
        listener->Transform().SetPosition(c.position);
        listener->Transform().SetEuler(c.angles);
        app.RunFrame();
        EXPECT_NEAR(cloud.yaw, c.yaw, 0.01f);
        EXPECT_NEAR(cloud.pitch, c.pitch, 0.01f);
    }
}

/// Tests ::Vidmo::Player, the component that scenes contain.
TEST_F(VidmoTest, LiveStreamIsOpenedAgainAfterHidingUnlessItWasPaused) {
    const auto placed = SceneObject::Create("Placed")->AddComponent<::Vidmo::Player>();
    placed->isExternalTex = false;
    app.RunFrame();
    placed->OpenUrl("http://live");
    std::shared_ptr<FakeCloudPlayer> cloud = sdk.players->back();
    // A live stream has no duration.
    cloud->duration = 0;
    cloud->state = STATE_STARTED;
    cloud->TakeCalls();

    // A live stream can't be paused, so it's closed while it's hidden.
    placed->SetEnabled(false);
    EXPECT_THAT(cloud->TakeCalls(), ElementsAre("stop", "release"));
    placed->SetEnabled(true);
    EXPECT_THAT(sdk.Last().TakeCalls(), ElementsAre("option 4 vn 0", "open http://live"));

    // If it was paused before it's hidden, it stays paused.
    cloud = sdk.players->back();
    cloud->state = STATE_PAUSED;
    placed->SetEnabled(false);
    placed->SetEnabled(true);
    EXPECT_THAT(cloud->TakeCalls(), IsEmpty());
}

TEST_F(VidmoTest, DirectionOfSoundOutOfRangeIsRefused) {
    const auto placed = SceneObject::Create("Placed")->AddComponent<::Vidmo::Player>();
    placed->isExternalTex = false;
    app.RunFrame();
    placed->OpenUrl("http://live");
    // The yaw must be from 0 to 360 degrees, and the pitch from -90 to 90.
    EXPECT_EQ(placed->SetYawAndPitch(370, 0), -1);
    EXPECT_EQ(placed->SetYawAndPitch(10, -91), -1);
    // The SDK's player still has its initial value.
    EXPECT_EQ(sdk.Last().yaw, -1);

    placed->SetYawAndPitch(360, -90);
    EXPECT_EQ(sdk.Last().yaw, 360);
}

/// Fixture that draws with the graphics card, because the SDK delivers video frames as textures.
using SurfaceTest = Stage;

TEST_F(SurfaceTest, VideoFrameAppearsOnlyOnItsOwnScreen) {
    FakeSdk sdk;
    std::vector<engine::Ref<PlayerVidmo>> players;
    for (const char* url : {"http://a", "http://b", "http://c"}) {
        players.emplace_back(SceneObject::Create("Screen")->AddComponent<PlayerVidmo>());
        players.back()->url = url;
        players.back()->autoPlay = true;
    }
    // A video frame whose upper half is red. The rest is black.
    const auto texture = engine::Asset<engine::Texture>::Make(4, 2);
    texture->SetPixels(0, 1, 4, 1, std::vector<engine::Colour>(4, Red));
    app.RunFrame();
    for (size_t i = 0; i < 3; ++i) {
        const Lines calls = sdk.players->at(i)->TakeCalls();
        EXPECT_THAT(calls, ElementsAre(engine::Format("open {0}", players[i]->url), "surface"));
    }

    // The first player delivers this frame.
    FakeCloudPlayer& cloud = *sdk.players->front();
    cloud.texture = static_cast<int32_t>(texture->Native());
    cloud.width = 4;
    cloud.height = 2;
    cloud.Report(MSG_VIDEO_RENDERING_START);
    const engine::MeshRenderer* thing = Put(Quad(2), Plain(engine::Colour::White()));
    players[0]->targets = {&thing->Owner()};
    for (int i = 0; i < 3; ++i) app.RunFrame();
    EXPECT_EQ(Seen(0, 0.6f), 'r');
    EXPECT_EQ(Seen(0, -0.6f), 'k');
    EXPECT_FALSE(players[1]->GetVideoTexture());
}

}  // namespace
}  // namespace Telvo::Zuzi::QEL::MediaPlayer::Vidmo
