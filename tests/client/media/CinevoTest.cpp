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
        player->OnReady = [this] { heard.push_back("ready"); };
        player->OnResize = [this] { heard.push_back("size"); };
        player->OnEnd = [this] { heard.push_back("end"); };
        player->OnVideoError = [this](int32_t code) { heard.push_back("error " + engine::ToText(code)); };
    }
    ~CinevoTest() override { engine::media::Stop(); }

    bool AwaitState(MediaState state) {
        return app.RunUntil([&] { return player->GetCurrentState() == state; });
    }
    /// Returns whether the film's position advances. `shall` is the expected result: false shortens the wait.
    bool Moves(bool shall = true) {
        for (int i = 0; i < 5; ++i) app.RunFrame();
        const int32_t before = player->GetCurrentPosition();
        return app.RunUntil([&] { return player->GetCurrentPosition() > before; }, shall ? 20000 : 300);
    }

    SceneObject* screen;
    engine::Ref<PlayerCinevo> player;
    Lines heard;
};

TEST_F(CinevoTest, ItOpensByItselfAndPlaysWhenAsked) {
    ASSERT_TRUE(AwaitState(MediaState::READY));
    EXPECT_FALSE(Moves(false));
    EXPECT_GT(player->GetVideoWidth(), 0);
    EXPECT_TRUE(player->GetVideoTexture());
    player->Play();
    EXPECT_TRUE(Moves());
    EXPECT_EQ(player->GetCurrentState(), MediaState::PLAYING);
    player->Pause();
    EXPECT_FALSE(Moves(false));
    EXPECT_EQ(player->GetCurrentState(), MediaState::PAUSED);

    // Calls that are made before the film is open take effect when it's open.
    player->UnLoad();
    EXPECT_EQ(player->GetDuration(), 0);
    app.RunFrame();
    EXPECT_FALSE(player->GetVideoTexture());
    player->SeekTo(2000);
    player->Play();
    ASSERT_TRUE(AwaitState(MediaState::PLAYING));
    EXPECT_GE(player->GetCurrentPosition(), 2000);
    EXPECT_TRUE(Moves());
}

TEST_F(CinevoTest, ItsFilmsAreHeldAgainstItsCheck) {
    Lines asked;
    player->allows = [&](const std::string& address) {
        asked.push_back(address);
        return false;
    };
    player->Load("http://127.0.0.1/a.mp4");
    ASSERT_TRUE(AwaitState(MediaState::ERROR));
    EXPECT_THAT(asked, ElementsAre("http://127.0.0.1/a.mp4"));
}

TEST_F(CinevoTest, HiddenOrInTheBackgroundItHoldsOnAndGoesOnOnlyIfItRan) {
    ASSERT_TRUE(AwaitState(MediaState::READY));
    const struct {
        std::function<void()> hide, show;
    } ways[]{{[this] { player->SetEnabled(false); }, [this] { player->SetEnabled(true); }},
             {[this] { screen->SetActive(false); }, [this] { screen->SetActive(true); }},
             {[this] { app.SetPaused(true); }, [this] { app.SetPaused(false); }}};
    for (const auto& way : ways) {
        for (const bool ran : {true, false}) {
            SCOPED_TRACE(engine::Format("way {0}, ran {1}", &way - ways, ran));
            ran ? player->Play() : player->Pause();
            EXPECT_EQ(Moves(ran), ran);
            way.hide();
            EXPECT_FALSE(Moves(false));
            way.show();
            EXPECT_EQ(Moves(ran), ran);
        }
    }
    // Hide the screen while the application is in the background, and show it after the application has come
    // back.
    player->Play();
    for (const size_t way : {2, 1}) ways[way].hide();
    for (const size_t way : {2, 1}) ways[way].show();
    EXPECT_TRUE(Moves());
}

TEST_F(CinevoTest, ASeekStaysWithinTheFilm) {
    ASSERT_TRUE(AwaitState(MediaState::READY));
    player->Play();
    ASSERT_TRUE(Moves());
    player->SeekTo(1 << 30);
    ASSERT_TRUE(app.RunUntil([&] { return !heard.empty() && heard.back() == "end"; }));
    EXPECT_EQ(player->GetCurrentState(), MediaState::END);
    player->Play();
    EXPECT_TRUE(Moves());
    EXPECT_LT(player->GetCurrentPosition(), player->GetDuration() - 500);
}

TEST_F(CinevoTest, AMissingFilmIsToldAndTheNextOnePlays) {
    player->url = FILMS "/None.mp4";
    ASSERT_TRUE(AwaitState(MediaState::ERROR));
    EXPECT_THAT(heard, ElementsAre("error 100"));
    player->autoPlay = true;
    player->Load(FILMS "/Silent.mp4");
    EXPECT_EQ(player->GetCurrentState(), MediaState::NOT_READY);
    EXPECT_TRUE(AwaitState(MediaState::PLAYING));
}

TEST_F(CinevoTest, ThePictureGetsTheFilmsNewSize) {
    player->url = FILMS "/NewSize.ts";
    player->autoPlay = true;
    ASSERT_TRUE(AwaitState(MediaState::PLAYING));
    app.RunFrame();
    const int before = player->GetVideoTexture()->Width();
    EXPECT_EQ(before, player->GetVideoWidth());
    ASSERT_TRUE(app.RunUntil([&] { return heard.back() == "size"; }));
    app.RunFrame();
    EXPECT_NE(player->GetVideoTexture()->Width(), before);
    EXPECT_EQ(player->GetVideoTexture()->Width(), player->GetVideoWidth());
}

}  // namespace
}  // namespace Telvo::Zuzi::QEL::MediaPlayer::Cinevo
