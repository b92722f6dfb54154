#include "engine/media/VideoPlayer.h"

#include <thread>

#include "engine/audio/AudioSource.h"
#include "engine/base/Settings.h"
#include "tests/engine/media/TestFilm.h"
#include "tests/engine/scene/Recorder.h"

namespace engine::test {

/// Before each test, there is a player that has no film yet. The tests use films that TestFilm makes: 50
/// pictures in 2 seconds, with a tone on the left for the first second, then on the right.
class VideoPlayerTest : public SceneTest {
protected:
    VideoPlayerTest() {
        Settings::Get().headless = true;
        audio::Start(app);
        media::Start(app);
        player = screen->AddComponent<VideoPlayer>();
        player->event += Delegate<void(VideoEvent, int)>(screen, [this](VideoEvent what, int code) {
            events.push_back(std::string(boost::describe::enum_to_string(what, "")) +
                             (code ? " " + std::to_string(code) : ""));
        });
    }
    ~VideoPlayerTest() override {
        media::Stop();
        audio::Stop();
        Settings::Get() = {};
    }
    /// Runs this many frames of 0.02 seconds.
    void RunFrames(int count) {
        for (; count > 0; --count) {
            app.RunFrame(0.02);
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        }
    }
    /// Runs frames until the condition is true. Returns false if that takes more than 10000 frames.
    template <typename Condition>
    bool RunUntil(Condition condition) {
        for (int i = 0; i < 10000; ++i, RunFrames(1)) {
            if (condition()) return true;
        }
        return false;
    }

    SceneObject* screen = SceneObject::Create("Screen");
    VideoPlayer* player = nullptr;
    /// The names of the player's events so far. An error is followed by its code.
    Lines events;
};

TEST_F(VideoPlayerTest, FilmWaitsForPlayAndPausesWhileItsObjectOrTheApplicationDoes) {
    // Without a film, these calls do nothing, and don't apply to the film that is opened later.
    EXPECT_FALSE(player->HasMedia());
    player->Play();
    player->Seek(1);

    // An opened film is paused at its first picture.
    player->Open(TestFilm{}.Write("player.ts"), /*play=*/false);
    EXPECT_TRUE(player->HasMedia());
    ASSERT_TRUE(RunUntil([&] { return player->CanPlay(); }));
    EXPECT_TRUE(player->IsPaused());
    EXPECT_EQ(NumberOf(player->Picture()), 0);
    EXPECT_EQ(events, (Lines{"ReadyToPlay", "FirstFrameReady"}));
    player->Play();
    ASSERT_TRUE(RunUntil([&] { return player->Time() > 0.5; }));

    // Runs 20 frames, which are 0.4 seconds, and returns by how many seconds the film has advanced.
    const auto runAndMeasureProgress = [&] {
        const double time = player->Time();
        RunFrames(20);
        return player->Time() - time;
    };

    // Its object is inactive for a while.
    screen->SetActive(false);
    EXPECT_EQ(runAndMeasureProgress(), 0);
    screen->SetActive(true);
    EXPECT_NEAR(runAndMeasureProgress(), 0.4, 0.1);

    // The application is paused.
    app.SetPaused(true);
    EXPECT_EQ(runAndMeasureProgress(), 0);
    app.SetPaused(false);
    EXPECT_NEAR(runAndMeasureProgress(), 0.4, 0.1);

    // The object becomes active while the application is paused.
    app.SetPaused(true);
    screen->SetActive(false);
    screen->SetActive(true);
    EXPECT_EQ(runAndMeasureProgress(), 0);
    app.SetPaused(false);
    EXPECT_NEAR(runAndMeasureProgress(), 0.4, 0.1);

    // A film that was paused before its object became inactive stays paused.
    player->Pause();
    screen->SetActive(false);
    EXPECT_EQ(runAndMeasureProgress(), 0);
    screen->SetActive(true);
    EXPECT_EQ(runAndMeasureProgress(), 0);

    player->Play();
    ASSERT_TRUE(RunUntil([&] { return player->IsFinished(); }));
    EXPECT_FALSE(player->IsPlaying());
    EXPECT_EQ(events.back(), "FinishedPlaying");
}

TEST_F(VideoPlayerTest, MissingFileRaisesAnErrorAndLeavesNoPicture) {
    // There was a picture before.
    player->Open(TestFilm{}.Write("player-before.ts"), /*play=*/false);
    ASSERT_TRUE(RunUntil([&] { return NumberOf(player->Picture()) == 0; }));

    player->Open("/nowhere", /*play=*/true);
    // 100 is VideoPlayer::LoadFailed.
    ASSERT_TRUE(RunUntil([&] { return !events.empty() && events.back() == "Error 100"; }));
    player->Close();
    EXPECT_FALSE(player->Picture());
}

TEST_F(VideoPlayerTest, ListenerGetsEveryPictureAndWithoutOneTheFilmKeepsItsSpeed) {
    std::vector<int> reported, shown;
    player->frameReady += {screen, [&](int number) {
                               reported.push_back(number);
                               shown.push_back(NumberOf(player->Picture()));
                               player->Pause();
                           }};
    player->Open(TestFilm{}.Write("player-each.ts"), /*play=*/true);
    // A slow listener would cause frames as long as this one, in which several pictures are due.
    const auto runLongFrame = [&] {
        app.RunFrame(0.3);
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    };

    // The listener pauses the player at each picture. The next one comes only after Play().
    for (int i = 0; i < 1000 && reported.size() < 10; ++i) {
        const size_t before = reported.size();
        runLongFrame();
        const size_t count = reported.size();
        if (count == before) continue;
        runLongFrame();
        EXPECT_EQ(reported.size(), count);
        player->Play();
    }
    EXPECT_EQ(reported, (std::vector<int>{0, 1, 2, 3, 4, 5, 6, 7, 8, 9}));
    EXPECT_EQ(shown, reported);

    // Play the rest. The sound is a little longer than the video.
    player->frameReady.Clear();
    player->frameReady += {screen, [&](int number) { reported.push_back(number); }};
    player->Play();
    ASSERT_TRUE(RunUntil([&] { return player->IsFinished(); }));
    EXPECT_EQ(reported.size(), 50u);

    // Without a listener, the film keeps its speed and may skip pictures.
    player->frameReady.Clear();
    // `expected`: how far the film plays in 20 frames, which are 0.4 seconds.
    for (const auto& [speed, expected] : {std::pair(0.5f, 0.2), {2.0f, 0.8}}) {
        player->speed = speed;
        player->Seek(0);
        player->Play();
        ASSERT_TRUE(RunUntil([&] { return player->Time() > 0.1; }));
        const double time = player->Time();
        RunFrames(20);
        EXPECT_NEAR(player->Time() - time, expected, 0.1) << speed;
        EXPECT_TRUE(RunUntil([&] { return player->IsFinished(); })) << speed;
    }
}

TEST_F(VideoPlayerTest, SoundComesFromItsSourceIfThereIsOne) {
    // The speaker is on the right of the listener.
    SceneObject::Create("Ears")->AddComponent<AudioListener>();
    SceneObject* speaker = SceneObject::Create("Speaker");
    speaker->Transform().SetPosition({5, 0, 0});
    player->SetOutput(speaker->AddComponent<AudioSource>());
    player->loop = true;
    player->Open(TestFilm{}.Write("player-sound.ts"), /*play=*/true);
    ASSERT_TRUE(RunUntil([&] { return player->Time() > 0.2; }));

    // Runs this many frames, and returns the loudest samples of the left and the right channel.
    const auto measurePeaks = [&](int frames) {
        audio::BeginOutputRecording();
        RunFrames(frames);
        const Asset<AudioClip> heard = audio::EndOutputRecording();
        float peaks[2] = {};
        for (size_t i = 0; i < heard->Samples().size(); ++i)
            peaks[i % 2] = std::max(peaks[i % 2], std::abs(heard->Samples()[i]));
        return std::pair(peaks[0], peaks[1]);
    };

    // The film has its tone on the left, but the speaker is on the right.
    const auto [left, right] = measurePeaks(20);
    EXPECT_GT(right, left * 1.5f);

    // It's silent while the speaker is inactive.
    speaker->SetActive(false);
    RunFrames(2);
    EXPECT_EQ(measurePeaks(10).second, 0);
    speaker->SetActive(true);
    RunFrames(10);
    EXPECT_GT(measurePeaks(10).second, 0);

    // The volume of all films applies to speakers, too.
    VideoPlayer::SetMasterVolume(0);
    RunFrames(2);
    EXPECT_EQ(measurePeaks(10).second, 0);
    VideoPlayer::SetMasterVolume(1);

    // Without a speaker, the tone is on the left as in the film.
    player->SetOutput(nullptr);
    player->Seek(0);
    ASSERT_TRUE(RunUntil([&] { return player->Time() > 0.2; }));
    EXPECT_GT(measurePeaks(10).first, 0.3f);
}

}  // namespace engine::test
