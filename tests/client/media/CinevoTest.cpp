#include "client/media/cinevo/PlayerCinevo.h"

#include "tests/engine/scene/Recorder.h"

namespace Telvo::Zuzi::QEL::MediaPlayer::Cinevo {
namespace {

using engine::SceneObject;
using engine::test::Lines;
using testing::ElementsAre;

/// Fixture with a PlayerCinevo that plays a shipped film with the real video player.
class CinevoTest : public engine::test::SceneTest {
protected:
    CinevoTest() {
        engine::media::Start(app);
        screen = SceneObject::Create("Screen");
        player = screen->AddComponent<PlayerCinevo>();
        player->url = FILMS "/Silent.mp4";
        player->OnReady = [this] { events.push_back("ready"); };
        player->OnResize = [this] { events.push_back("new size"); };
        player->OnEnd = [this] { events.push_back("end"); };
        player->OnVideoError = [this](int32_t code) { events.push_back("error " + engine::ToText(code)); };
    }
    ~CinevoTest() override { engine::media::Stop(); }

    bool AwaitState(MediaState state) {
        return app.RunUntil([&] { return player->GetCurrentState() == state; });
    }
    /// Waits until the film's position has advanced.
    bool PositionAdvances() { return AdvancesWithin(20000); }
    /// Waits for a moment. Returns whether the film's position has stayed the same.
    bool PositionStays() { return !AdvancesWithin(300); }

    SceneObject* screen;
    engine::Ref<PlayerCinevo> player;
    /// The player's events, for example "ready" or "error 100".
    Lines events;

private:
    bool AdvancesWithin(int frames) {
        // A call that has just been made needs a few frames to take effect.
        for (int i = 0; i < 5; ++i) app.RunFrame();
        const int32_t before = player->GetCurrentPosition();
        return app.RunUntil([&] { return player->GetCurrentPosition() > before; }, frames);
    }
};

TEST_F(CinevoTest, FilmOpensByItselfAndPlaysOnRequest) {
    ASSERT_TRUE(AwaitState(MediaState::READY));
    EXPECT_TRUE(PositionStays());
    EXPECT_GT(player->GetVideoWidth(), 0);
    EXPECT_TRUE(player->GetVideoTexture());

    player->Play();
    EXPECT_TRUE(PositionAdvances());
    EXPECT_EQ(player->GetCurrentState(), MediaState::PLAYING);

    player->Pause();
    EXPECT_TRUE(PositionStays());
    EXPECT_EQ(player->GetCurrentState(), MediaState::PAUSED);

    player->UnLoad();
    EXPECT_EQ(player->GetDuration(), 0);
    app.RunFrame();
    EXPECT_FALSE(player->GetVideoTexture());

    // These calls open the film again, and take effect when it's open.
    player->SeekTo(2000);
    player->Play();
    ASSERT_TRUE(AwaitState(MediaState::PLAYING));
    EXPECT_GE(player->GetCurrentPosition(), 2000);
    EXPECT_TRUE(PositionAdvances());
}

TEST_F(CinevoTest, FilmWithForbiddenAddressFails) {
    Lines checkedAddresses;
    player->allows = [&](const std::string& address) {
        checkedAddresses.push_back(address);
        return false;
    };
    player->Load("http://127.0.0.1/a.mp4");
    ASSERT_TRUE(AwaitState(MediaState::ERROR));
    EXPECT_THAT(checkedAddresses, ElementsAre("http://127.0.0.1/a.mp4"));
}

TEST_F(CinevoTest, FilmPausesWhileHiddenAndResumesOnlyIfItWasPlaying) {
    ASSERT_TRUE(AwaitState(MediaState::READY));
    const struct {
        const char* name;
        std::function<void()> hide, show;
    } ways[]{
        {"component disabled", [this] { player->SetEnabled(false); }, [this] { player->SetEnabled(true); }},
        {"object inactive", [this] { screen->SetActive(false); }, [this] { screen->SetActive(true); }},
        {"application in the background", [this] { app.SetPaused(true); }, [this] { app.SetPaused(false); }}};
    for (const auto& way : ways) {
        for (const bool wasPlaying : {true, false}) {
            SCOPED_TRACE(engine::Format("{0}, was playing {1}", way.name, wasPlaying));
            wasPlaying ? player->Play() : player->Pause();
            EXPECT_TRUE(wasPlaying ? PositionAdvances() : PositionStays());
            way.hide();
            EXPECT_TRUE(PositionStays());
            way.show();
            EXPECT_TRUE(wasPlaying ? PositionAdvances() : PositionStays());
        }
    }

    // Hide the screen while the application is in the background, and show it after the application has come
    // back.
    player->Play();
    app.SetPaused(true);
    screen->SetActive(false);
    app.SetPaused(false);
    screen->SetActive(true);
    EXPECT_TRUE(PositionAdvances());
}

TEST_F(CinevoTest, SeekBeyondTheEndEndsTheFilmAndPlayRestartsIt) {
    ASSERT_TRUE(AwaitState(MediaState::READY));
    player->Play();
    ASSERT_TRUE(PositionAdvances());

    // Far more milliseconds than the film has.
    player->SeekTo(1 << 30);
    ASSERT_TRUE(app.RunUntil([&] { return !events.empty() && events.back() == "end"; }));
    EXPECT_EQ(player->GetCurrentState(), MediaState::END);

    player->Play();
    EXPECT_TRUE(PositionAdvances());
    EXPECT_LT(player->GetCurrentPosition(), player->GetDuration() - 500);  // not near the end any more
}

TEST_F(CinevoTest, MissingFilmRaisesAnErrorAndTheNextOnePlays) {
    player->url = FILMS "/None.mp4";
    ASSERT_TRUE(AwaitState(MediaState::ERROR));
    EXPECT_THAT(events, ElementsAre("error 100"));  // the film couldn't be opened

    player->autoPlay = true;
    player->Load(FILMS "/Silent.mp4");
    EXPECT_EQ(player->GetCurrentState(), MediaState::NOT_READY);
    EXPECT_TRUE(AwaitState(MediaState::PLAYING));
}

TEST_F(CinevoTest, TextureGetsNewSizeWhenFilmChangesItsSize) {
    // The size of the pictures changes in the middle of this film.
    player->url = FILMS "/NewSize.ts";
    player->autoPlay = true;
    ASSERT_TRUE(AwaitState(MediaState::PLAYING));
    app.RunFrame();
    const int before = player->GetVideoTexture()->Width();
    EXPECT_EQ(before, player->GetVideoWidth());

    ASSERT_TRUE(app.RunUntil([&] { return events.back() == "new size"; }));
    app.RunFrame();
    EXPECT_NE(player->GetVideoTexture()->Width(), before);
    EXPECT_EQ(player->GetVideoTexture()->Width(), player->GetVideoWidth());
}

}  // namespace
}  // namespace Telvo::Zuzi::QEL::MediaPlayer::Cinevo
