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

    /// Plays "http://films/a.mp4".
    FakeSdkPlayer& StartFilm() {
        player->autoPlay = true;
        player->Load("http://films/a.mp4");
        app.RunFrame();
        FinishPreparing();
        sdk.LastPlayer().TakeCalls();
        return sdk.LastPlayer();
    }
    /// Lets the SDK's player finish preparing the film that it has opened. It then starts the film by itself.
    void FinishPreparing() {
        sdk.LastPlayer().SetState(STATE_STARTED);
        SendReports({MSG_PREPARED});
    }
    /// Sends these reports of the SDK's player, then runs some frames, because each report is handled in a
    /// frame of its own.
    void SendReports(std::initializer_list<int32_t> reports) {
        for (const int32_t report : reports) sdk.LastPlayer().Report(report);
        for (int i = 0; i < 4; ++i) app.RunFrame();
    }
    /// Lets the SDK's player do what the client has asked for. Returns whether it plays afterwards.
    bool PlaysAfterCarryingOutCalls() {
        FakeSdkPlayer& sdkPlayer = sdk.LastPlayer();
        for (int i = 0; i < 4; ++i) {
            for (const std::string& call : sdkPlayer.TakeCalls()) {
                if (call == "pause") sdkPlayer.state = STATE_PAUSED;
                if (call == "start" || call.starts_with("seek")) sdkPlayer.state = STATE_STARTED;
            }
            app.RunFrame();
        }
        return sdkPlayer.state == STATE_STARTED;
    }

    /// Adds a film to the files that are shipped with the client.
    static void ShipFilm(const std::string& path, const std::string& content = "a film") {
        const std::string shipped = engine::folders::Persistent() + "/shipped";
        engine::Settings::Get().content = shipped;
        engine::files::Write(shipped + "/" + path, content);
    }
    /// Returns whether the client has opened a film with the SDK's latest player.
    bool HasOpenedFilm() {
        return std::ranges::any_of(sdk.LastPlayer().calls,
                                   [](const auto& call) { return call.starts_with("open "); });
    }

    struct WayToHide {
        const char* name;
        std::function<void()> hide, show;
    };
    /// The film pauses if any of these happens.
    const std::vector<WayToHide> waysToHide{
        {"component disabled", [this] { player->SetEnabled(false); }, [this] { player->SetEnabled(true); }},
        {"object inactive", [this] { screen->SetActive(false); }, [this] { screen->SetActive(true); }},
        {"application in the background", [this] { app.SetPaused(true); }, [this] { app.SetPaused(false); }}};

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
        const char* name;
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
        EXPECT_THAT(sdk.LastPlayer().TakeCalls(), ElementsAre("open http://films/a.mp4")) << c.name;
        c.callWhileLoading();

        // The SDK's player starts every film by itself.
        sdk.LastPlayer().state = STATE_STARTED;
        SendReports({MSG_PREPARED, MSG_VIDEO_RENDERING_START, MSG_AUDIO_RENDERING_START});
        EXPECT_EQ(PlaysAfterCarryingOutCalls(), c.plays) << c.name;
        EXPECT_EQ(std::exchange(events, {}), (Lines{"ready", "first frame"})) << c.name;
    }
}

TEST_F(VidmoTest, PauseInOnReadyStopsFilmWithAutoPlay) {
    player->autoPlay = true;
    player->OnReady = [this] { player->Pause(); };
    player->Load("http://films/a.mp4");
    app.RunFrame();
    sdk.LastPlayer().state = STATE_PREPARED;
    SendReports({MSG_PREPARED});

    // The SDK's player starts every film by itself.
    sdk.LastPlayer().state = STATE_STARTED;
    EXPECT_FALSE(PlaysAfterCarryingOutCalls());
}

TEST_F(VidmoTest, LastCallOfPlayOrPauseDecides) {
    using Step = std::function<void()>;
    const Step play = [this] { player->Play(); }, pause = [this] { player->Pause(); };
    const Step runFrame = [this] { app.RunFrame(); };
    // The SDK's player needs some time to pause a film. In this step, it has done so.
    const Step sdkHasPaused = [this] { sdk.LastPlayer().state = STATE_PAUSED; };
    const struct {
        const char* name;
        std::vector<Step> steps;
        bool plays;
    } cases[]{{"paused", {pause}, false},
              {"resumed in the same frame", {pause, play}, true},
              {"resumed in the next frame", {pause, runFrame, play}, true},
              {"paused again in that frame", {pause, runFrame, play, pause}, false},
              {"paused twice before the SDK has paused",
               {pause, runFrame, pause, sdkHasPaused, runFrame, play},
               true},
              {"paused again before the SDK has resumed",
               {pause, runFrame, sdkHasPaused, runFrame, play, runFrame, pause},
               false},
              {"paused and resumed again before the SDK has resumed",
               {pause, runFrame, sdkHasPaused, runFrame, play, runFrame, pause, play},
               true}};
    StartFilm();
    for (const auto& c : cases) {
        player->Play();
        ASSERT_TRUE(PlaysAfterCarryingOutCalls());
        for (const Step& step : c.steps) step();
        EXPECT_EQ(PlaysAfterCarryingOutCalls(), c.plays) << c.name;
    }
}

TEST_F(VidmoTest, FilmPausesWhileHiddenAndResumesOnlyIfItWasPlaying) {
    StartFilm();
    for (const WayToHide& way : waysToHide) {
        for (const bool wasPlaying : {true, false}) {
            SCOPED_TRACE(engine::Format("{0}, was playing {1}", way.name, wasPlaying));
            wasPlaying ? player->Play() : player->Pause();
            ASSERT_EQ(PlaysAfterCarryingOutCalls(), wasPlaying);
            way.hide();
            EXPECT_FALSE(PlaysAfterCarryingOutCalls());
            way.show();
            EXPECT_EQ(PlaysAfterCarryingOutCalls(), wasPlaying);
        }
    }

    // Hide the screen while the application is in the background, and show it after the application has come
    // back.
    player->Play();
    ASSERT_TRUE(PlaysAfterCarryingOutCalls());
    app.SetPaused(true);
    screen->SetActive(false);
    app.SetPaused(false);
    screen->SetActive(true);
    EXPECT_TRUE(PlaysAfterCarryingOutCalls());
}

TEST_F(VidmoTest, FilmHiddenRightAfterPauseStaysPaused) {
    StartFilm();
    for (const WayToHide& way : waysToHide) {
        player->Play();
        ASSERT_TRUE(PlaysAfterCarryingOutCalls()) << way.name;
        player->Pause();
        app.RunFrame();
        // The SDK's player has been told to pause, but still plays.
        way.hide();
        EXPECT_FALSE(PlaysAfterCarryingOutCalls()) << way.name;
        way.show();
        EXPECT_FALSE(PlaysAfterCarryingOutCalls()) << way.name;
    }
}

TEST_F(VidmoTest, FilmThatWasPausedOrLoadedWhileHiddenStaysPausedWhenShown) {
    StartFilm();
    player->SetEnabled(false);
    player->Pause();
    player->SetEnabled(true);
    EXPECT_FALSE(PlaysAfterCarryingOutCalls());

    // Load another film while this one is hidden.
    player->Play();
    ASSERT_TRUE(PlaysAfterCarryingOutCalls());
    player->SetEnabled(false);
    player->autoPlay = false;
    player->Load("http://films/b.mp4");
    player->SetEnabled(true);
    app.RunFrame();
    EXPECT_THAT(sdk.LastPlayer().TakeCalls(), ElementsAre("open http://films/b.mp4"));
    FinishPreparing();
    EXPECT_FALSE(PlaysAfterCarryingOutCalls());
}

TEST_F(VidmoTest, SeeksDuringASeekWaitAndOnlyTheLastOneIsMade) {
    FakeSdkPlayer& sdkPlayer = StartFilm();
    sdkPlayer.duration = 60000;
    sdkPlayer.position = 20000;
    player->SeekTo(21000);  // skipped, because it's so near
    EXPECT_THAT(sdkPlayer.TakeCalls(), IsEmpty());

    player->SeekTo(30000);
    player->SeekTo(40000);
    player->SeekTo(99000);
    EXPECT_THAT(sdkPlayer.TakeCalls(), ElementsAre("seek 30000"));
    // During a seek, its target already counts as the film's position.
    EXPECT_EQ(player->GetCurrentPosition(), 30000);

    // The last seek was beyond the end, so it goes to the end.
    sdkPlayer.position = 30000;
    SendReports({MSG_SEEK_COMPLETE});
    EXPECT_THAT(sdkPlayer.TakeCalls(), ElementsAre("seek 60000"));

    // A live stream has no duration, and ignores seeks.
    sdkPlayer.duration = 0;
    SendReports({MSG_SEEK_COMPLETE});
    player->SeekTo(1);
    EXPECT_THAT(sdkPlayer.TakeCalls(), IsEmpty());
}

TEST_F(VidmoTest, SeekRightAfterLoadIsMadeInTheNewFilm) {
    StartFilm();
    player->Load("http://films/b.mp4");
    player->SeekTo(5000);
    app.RunFrame();
    FinishPreparing();
    EXPECT_THAT(sdk.LastPlayer().TakeCalls(), ElementsAre("open http://films/b.mp4", "seek 5000"));
}

TEST_F(VidmoTest, SeekIsRepeatedIfScreenIsHiddenBeforeFilmStarts) {
    player->autoPlay = true;
    player->Load("http://films/a.mp4");
    player->SeekTo(30000);
    const auto expectOpenAndSeek = [&] {
        app.RunFrame();
        sdk.LastPlayer().state = STATE_PREPARED;
        SendReports({MSG_PREPARED});
        EXPECT_THAT(sdk.LastPlayer().TakeCalls(), ElementsAre("open http://films/a.mp4", "seek 30000"));
    };
    expectOpenAndSeek();

    // Hiding the screen releases the SDK's player, and showing it creates a new one.
    screen->SetActive(false);
    screen->SetActive(true);
    expectOpenAndSeek();

    // Once the repeated seek is complete, the film can seek again.
    SendReports({MSG_SEEK_COMPLETE});
    player->SeekTo(10000);
    EXPECT_THAT(sdk.LastPlayer().TakeCalls(), ElementsAre("seek 10000"));
}

TEST_F(VidmoTest, PlayOrPauseAfterTheEndGoesBackToTheBeginning) {
    FakeSdkPlayer& sdkPlayer = StartFilm();
    // The film is so short that SeekTo(0) would be skipped at its end.
    sdkPlayer.duration = sdkPlayer.position = 800;
    for (const bool plays : {true, false, true}) {
        sdkPlayer.state = STATE_COMPLETED;
        SendReports({MSG_COMPLETED});
        EXPECT_EQ(player->GetCurrentState(), MediaState::END);
        plays ? player->Play() : player->Pause();
        EXPECT_THAT(sdkPlayer.calls, ElementsAre("seek 0"));
        EXPECT_EQ(PlaysAfterCarryingOutCalls(), plays);
        SendReports({MSG_SEEK_COMPLETE});
    }
}

TEST_F(VidmoTest, ShippedFilmIsCopiedAndOnlyTheLastOneIsOpened) {
    ShipFilm("films/a.mp4");
    ShipFilm("films/b.mp4", "the film's bytes");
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
    EXPECT_THAT(sdk.LastPlayer().TakeCalls(), ElementsAre("open file://" + copy));
    EXPECT_EQ(engine::files::Read(copy), "the film's bytes");
}

TEST_F(VidmoTest, ShippedFilmIsOpenedIfScreenWasHiddenDuringCopying) {
    ShipFilm("films/a.mp4");
    player->Load("films/a.mp4");
    app.RunFrame();
    screen->SetActive(false);
    screen->SetActive(true);
    EXPECT_TRUE(app.RunUntil([&] { return HasOpenedFilm(); }));
}

TEST_F(VidmoTest, FilmOpenedInBackgroundPlaysInForeground) {
    ShipFilm("films/a.mp4");
    player->autoPlay = true;
    player->Load("films/a.mp4");
    app.RunFrame();
    app.SetPaused(true);
    ASSERT_TRUE(app.RunUntil([&] { return HasOpenedFilm(); }));
    FinishPreparing();
    EXPECT_FALSE(PlaysAfterCarryingOutCalls());
    app.SetPaused(false);
    EXPECT_TRUE(PlaysAfterCarryingOutCalls());
}

TEST_F(VidmoTest, MissingShippedFilmRaisesAnError) {
    ShipFilm("films/a.mp4");
    for (const char* address : {"films/missing.mp4", "films/.."}) {
        player->Load(address);
        ASSERT_TRUE(app.RunUntil([&] { return !events.empty(); })) << address;
        // This is the SDK's code for a film that can't be found.
        EXPECT_EQ(std::exchange(events, {}), Lines{"error -1004"}) << address;
        EXPECT_EQ(std::exchange(log, {}).size(), 1u) << address;
    }
    EXPECT_THAT(sdk.LastPlayer().TakeCalls(), IsEmpty());
}

TEST_F(VidmoTest, OptionsSetBeforeLoadApplyToTheFilm) {
    player->SetAccurateSeek(true);
    player->SetMaxProbeSize(5000000000);
    // In this option of the SDK, 0 means accurate.
    EXPECT_THAT(sdk.LastPlayer().TakeCalls(), ElementsAre("player option enable-accurate-seek 0",
                                                          "player option max-probe-size 5000000000"));

    // The same player of the SDK opens the film, so these options apply.
    player->Load("http://films/a.mp4");
    app.RunFrame();
    EXPECT_EQ(sdk.players->size(), 1u);
    EXPECT_THAT(sdk.LastPlayer().TakeCalls(), ElementsAre("open http://films/a.mp4"));
}

TEST_F(VidmoTest, FilmLoadedWithSeekStartsThereEvenAfterHiding) {
    const auto openedAtSevenSeconds =
        ElementsAre("player option seek-at-start 7000", "open http://films/a.mp4");
    player->LoadWithSeek("http://films/a.mp4", 7000);
    app.RunFrame();
    EXPECT_THAT(sdk.LastPlayer().TakeCalls(), openedAtSevenSeconds);

    // Hiding the screen before the film has started closes the film, and showing it opens the film again.
    screen->SetActive(false);
    screen->SetActive(true);
    app.RunFrame();
    EXPECT_THAT(sdk.LastPlayer().TakeCalls(), openedAtSevenSeconds);

    // The next film starts at its beginning.
    player->Load("http://films/b.mp4");
    app.RunFrame();
    EXPECT_THAT(sdk.LastPlayer().TakeCalls(), ElementsAre("open http://films/b.mp4"));
}

TEST_F(VidmoTest, AudioPlayerOpensFilmWithoutItsVideo) {
    const auto sound = SceneObject::Create("Sound")->AddComponent<AudioVidmo>();
    sound->Load("http://films/a.mp4");
    app.RunFrame();
    // The option "vn" stands for "video: no".
    EXPECT_THAT(sdk.LastPlayer().TakeCalls(), ElementsAre("player option vn 1", "open http://films/a.mp4"));
}

TEST_F(VidmoTest, ErrorIsReportedOnlyIfThePlayerHasFailed) {
    FakeSdkPlayer& sdkPlayer = StartFilm();
    events.clear();
    const auto sendError = [&](int32_t code, int32_t detail) {
        sdkPlayer.onError.Call("onError", engine::JavaObject(), code, detail);
        app.RunFrame();
    };

    // The film still plays after this error.
    sendError(-1004, 0);
    EXPECT_THAT(events, IsEmpty());

    sdkPlayer.state = STATE_ERROR;
    sendError(-1004, 0);
    EXPECT_EQ(std::exchange(events, {}), Lines{"error -1004"});

    // The code -10000 says that the detail is the actual code.
    sendError(-10000, 123);
    EXPECT_EQ(events, Lines{"error 123"});
}

TEST_F(VidmoTest, OrbixVidmoReturnsReportsOneByOneUntilStop) {
    OrbixVidmo vidmo;
    EXPECT_EQ(vidmo.GetStatus(), STATE_IDLE);
    sdk.LastPlayer().Report(1);
    sdk.LastPlayer().Report(2);
    EXPECT_EQ(vidmo.GetInfo(), 1);
    EXPECT_EQ(vidmo.GetInfo(), 2);
    EXPECT_EQ(vidmo.GetInfo(), 0);  // no further report

    vidmo.Stop();
    EXPECT_EQ(vidmo.GetStatus(), -1);
    EXPECT_EQ(vidmo.GetErrorCode(), 0);
    EXPECT_FALSE(vidmo.GetSEI());
}

TEST_F(VidmoTest, StoppedPlayerIsReleasedAndItsLastReportsAreIgnored) {
    StartFilm();
    const std::shared_ptr<FakeSdkPlayer> sdkPlayer = sdk.players->back();
    events.clear();
    // One report arrives just before Stop(), and one just after it.
    sdkPlayer->Report(MSG_COMPLETED);
    player->Stop();
    EXPECT_THAT(sdkPlayer->TakeCalls(), ElementsAre("stop", "release"));
    sdkPlayer->Report(MSG_COMPLETED);
    app.RunFrame();
    EXPECT_THAT(events, IsEmpty());

    // Play() opens the film again.
    player->Play();
    app.RunFrame();
    EXPECT_THAT(sdk.LastPlayer().TakeCalls(), ElementsAre("open http://films/a.mp4"));
}

TEST_F(VidmoTest, ScreenCanBeDestroyedInOnReady) {
    player->OnReady = [&] { screen->Destroy(); };
    StartFilm();
    // The player is a component of the screen.
    EXPECT_FALSE(player);
    EXPECT_THAT(log, IsEmpty());
}

TEST_F(VidmoTest, DirectionOfSoundFollowsTheListener) {
    FakeSdkPlayer& sdkPlayer = StartFilm();
    // The direction is set as soon as there are video frames.
    SendReports({MSG_VIDEO_RENDERING_START});
    SceneObject* listener = SceneObject::Create("Listener");
    player->SetWanosTargetTransform(&listener->Transform());
    // The screen is at the origin. The yaw says how far to the left the listener hears it, and the pitch how
    // far above the line of sight, both in degrees.
    const struct {
        const char* name;
        engine::Vector3 position, angles;
        float yaw, pitch;
    } cases[]{{"screen straight ahead", {0, 0, -2}, {}, 0, 0},
              {"screen behind, to the left and below", {1, 1, 1}, {}, 135, -45},
              {"the same, but the listener looks 10 degrees down", {1, 1, 1}, {10, 0, 0}, 135, -35},
              {"and is turned right by 90 degrees", {1, 1, 1}, {10, 90, 0}, 225, -35}};
    for (const auto& c : cases) {
        listener->Transform().SetPosition(c.position);
        listener->Transform().SetEuler(c.angles);
        app.RunFrame();
        EXPECT_NEAR(sdkPlayer.yaw, c.yaw, 0.01f) << c.name;
        EXPECT_NEAR(sdkPlayer.pitch, c.pitch, 0.01f) << c.name;
    }
}

/// Fixture with a ::Vidmo::Player, the component that scenes contain. It plays a live stream.
class LiveStreamTest : public VidmoTest {
protected:
    LiveStreamTest() {
        app.RunFrame();
        livePlayer->OpenUrl("http://live");
        sdk.LastPlayer().duration = 0;  // a live stream has no duration
        sdk.LastPlayer().state = STATE_STARTED;
        sdk.LastPlayer().TakeCalls();
    }

    const engine::Ref<::Vidmo::Player> livePlayer =
        SceneObject::Create("Live")->AddComponent<::Vidmo::Player>();
};

TEST_F(LiveStreamTest, HiddenStreamIsOpenedAgainUnlessItWasPaused) {
    livePlayer->SetEnabled(false);
    EXPECT_THAT(sdk.LastPlayer().TakeCalls(), ElementsAre("stop", "release"));
    livePlayer->SetEnabled(true);
    EXPECT_THAT(sdk.LastPlayer().TakeCalls(), ElementsAre("player option vn 0", "open http://live"));

    // If the stream was paused before it's hidden, it stays open and paused.
    sdk.LastPlayer().duration = 0;
    sdk.LastPlayer().state = STATE_PAUSED;
    livePlayer->SetEnabled(false);
    livePlayer->SetEnabled(true);
    EXPECT_THAT(sdk.LastPlayer().TakeCalls(), IsEmpty());
}

TEST_F(LiveStreamTest, DirectionOfSoundOutOfRangeIsRefused) {
    sdk.LastPlayer().yaw = 20;
    // The yaw must be from 0 to 360 degrees, and the pitch from -90 to 90.
    EXPECT_EQ(livePlayer->SetYawAndPitch(370, 0), -1);
    EXPECT_EQ(livePlayer->SetYawAndPitch(10, -91), -1);
    EXPECT_EQ(sdk.LastPlayer().yaw, 20);

    livePlayer->SetYawAndPitch(360, -90);
    EXPECT_EQ(sdk.LastPlayer().yaw, 360);
}

/// Fixture that draws with the graphics card, because the SDK delivers video frames as textures.
using SurfaceTest = Stage;

TEST_F(SurfaceTest, VideoFrameAppearsOnlyOnItsOwnScreen) {
    FakeSdk sdk;
    const auto openFilm = [](const char* url) {
        const auto player = SceneObject::Create("Screen")->AddComponent<PlayerVidmo>();
        player->url = url;
        player->autoPlay = true;
        return player;
    };
    const auto first = openFilm("http://a"), second = openFilm("http://b");
    // The upper row of this video frame is red, the lower one black.
    const auto frame = engine::Asset<engine::Texture>::Make(4, 2);
    frame->SetPixels(/*x=*/0, /*y=*/1, /*width=*/4, /*height=*/1, std::vector<engine::Colour>(4, Red));
    app.RunFrame();
    // The SDK's players draw their frames on a surface.
    EXPECT_THAT(sdk.players->at(0)->TakeCalls(), ElementsAre("open http://a", "surface"));
    EXPECT_THAT(sdk.players->at(1)->TakeCalls(), ElementsAre("open http://b", "surface"));

    // Only the first film has a frame.
    FakeSdkPlayer& sdkPlayer = *sdk.players->at(0);
    sdkPlayer.texture = static_cast<int32_t>(frame->Native());
    sdkPlayer.width = 4;
    sdkPlayer.height = 2;
    sdkPlayer.Report(MSG_VIDEO_RENDERING_START);
    first->targets = {&Put(Quad(2), Plain(engine::Colour::White()))->Owner()};
    for (int i = 0; i < 3; ++i) app.RunFrame();
    EXPECT_EQ(DrawnColour(0, 0.6f), "red");
    EXPECT_EQ(DrawnColour(0, -0.6f), "black");
    EXPECT_FALSE(second->GetVideoTexture());
}

}  // namespace
}  // namespace Telvo::Zuzi::QEL::MediaPlayer::Vidmo
