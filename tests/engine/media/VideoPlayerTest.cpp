#include "engine/media/VideoPlayer.h"

#include <numeric>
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
    void RunFrames(int count) {
        for (; count > 0; --count) {
            app.RunFrame(frameSeconds);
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
    /// Runs frames for 0.4 seconds, and returns by how many seconds the film has advanced.
    double MeasureProgress() {
        const double before = player->Time();
        RunFrames(20);
        return player->Time() - before;
    }

    SceneObject* screen = SceneObject::Create("Screen");
    VideoPlayer* player = nullptr;
    /// The names of the player's events so far. An error is followed by its code.
    Lines events;
    double frameSeconds = 0.02;
};

TEST_F(VideoPlayerTest, OpenedFilmWaitsForPlayAndCanPlayAgainAtAnotherSpeed) {
    // Without a film, these calls do nothing. They don't apply to the next film either.
    EXPECT_FALSE(player->HasMedia());
    player->Play();
    player->Seek(1);

    player->Open(TestFilm{}.Write("player-waits.ts"), /*play=*/false);
    EXPECT_TRUE(player->HasMedia());
    ASSERT_TRUE(RunUntil([&] { return player->CanPlay(); }));
    EXPECT_TRUE(player->IsPaused());
    EXPECT_EQ(NumberOf(player->Picture()), 0);
    EXPECT_EQ(events, (Lines{"ReadyToPlay", "FirstFrameReady"}));

    player->Play();
    ASSERT_TRUE(RunUntil([&] { return player->IsFinished(); }));
    EXPECT_FALSE(player->IsPlaying());
    EXPECT_EQ(events.back(), "FinishedPlaying");

    for (const auto& [speed, progress] : {std::pair(0.5f, 0.2), {2.0f, 0.8}}) {
        player->speed = speed;
        player->Seek(0);
        player->Play();
        ASSERT_TRUE(RunUntil([&] { return player->Time() > 0.1; }));
        EXPECT_NEAR(MeasureProgress(), progress, 0.1) << speed;
        EXPECT_TRUE(RunUntil([&] { return player->IsFinished(); })) << speed;
    }
}

TEST_F(VideoPlayerTest, FilmPausesWhileItsObjectIsInactiveOrTheApplicationIsPaused) {
    player->Open(TestFilm{}.Write("player-pauses.ts"), /*play=*/true);
    ASSERT_TRUE(RunUntil([&] { return player->Time() > 0.5; }));

    player->Owner().SetActive(false);
    EXPECT_EQ(MeasureProgress(), 0);
    player->Owner().SetActive(true);
    EXPECT_NEAR(MeasureProgress(), 0.4, 0.1);

    app.SetPaused(true);
    EXPECT_EQ(MeasureProgress(), 0);
    app.SetPaused(false);
    EXPECT_NEAR(MeasureProgress(), 0.4, 0.1);

    // The object becomes active while the application is paused.
    app.SetPaused(true);
    player->Owner().SetActive(false);
    player->Owner().SetActive(true);
    EXPECT_EQ(MeasureProgress(), 0);
    app.SetPaused(false);
    EXPECT_NEAR(MeasureProgress(), 0.4, 0.1);

    // A film that was paused before its object became inactive stays paused.
    player->Pause();
    player->Owner().SetActive(false);
    EXPECT_EQ(MeasureProgress(), 0);
    player->Owner().SetActive(true);
    EXPECT_EQ(MeasureProgress(), 0);
}

TEST_F(VideoPlayerTest, MissingFileRaisesAnErrorAndRemovesThePictureOfTheLastFilm) {
    player->Open(TestFilm{}.Write("player-before.ts"), /*play=*/false);
    ASSERT_TRUE(RunUntil([&] { return NumberOf(player->Picture()) == 0; }));

    player->Open("/nowhere", /*play=*/true);
    // 100 means that the film can't be loaded.
    ASSERT_TRUE(RunUntil([&] { return !events.empty() && events.back() == "Error 100"; }));
    EXPECT_FALSE(player->Picture());
}

TEST_F(VideoPlayerTest, SlowListenerGetsEveryPicture) {
    std::vector<int> reported, shown;
    bool isSlow = true;
    const auto onFrameReady = [&](int number) {
        reported.push_back(number);
        shown.push_back(NumberOf(player->Picture()));
        if (isSlow) player->Pause();
    };
    player->frameReady += {screen, onFrameReady};
    player->Open(TestFilm{}.Write("player-each.ts"), /*play=*/true);

    // In each of these frames, several pictures are due. But the next one comes only after Play().
    frameSeconds = 0.3;
    for (size_t count = 1; count <= 10; ++count) {
        ASSERT_TRUE(RunUntil([&] { return reported.size() == count; }));
        RunFrames(1);
        EXPECT_EQ(reported.size(), count);
        player->Play();
    }

    isSlow = false;
    frameSeconds = 0.02;
    ASSERT_TRUE(RunUntil([&] { return player->IsFinished(); }));
    std::vector<int> all(50);
    std::iota(all.begin(), all.end(), 0);
    EXPECT_EQ(reported, all);
    EXPECT_EQ(shown, all);
}

TEST_F(VideoPlayerTest, SoundComesFromTheSpeakerIfThereIsOne) {
    // The speaker is on the right of the listener. The film has its tone on the left.
    SceneObject::Create("Ears")->AddComponent<AudioListener>();
    SceneObject* speaker = SceneObject::Create("Speaker");
    speaker->Transform().SetPosition({5, 0, 0});
    player->SetOutput(speaker->AddComponent<AudioSource>());
    player->loop = true;
    player->Open(TestFilm{}.Write("player-sound.ts"), /*play=*/true);
    ASSERT_TRUE(RunUntil([&] { return player->Time() > 0.2; }));

    struct Peaks {
        float left = 0, right = 0;
    };
    // Returns the loudest sample of each ear.
    const auto measurePeaks = [&] {
        RunFrames(2);  // until the last change is heard
        audio::BeginOutputRecording();
        RunFrames(20);
        const Asset<AudioClip> heard = audio::EndOutputRecording();
        Peaks peaks;
        for (size_t i = 0; i < heard->Samples().size(); ++i) {
            float& peak = i % 2 == 0 ? peaks.left : peaks.right;
            peak = std::max(peak, std::abs(heard->Samples()[i]));
        }
        return peaks;
    };
    const Peaks peaks = measurePeaks();
    EXPECT_GT(peaks.right, peaks.left * 1.5f);

    speaker->SetActive(false);
    EXPECT_EQ(measurePeaks().right, 0);
    speaker->SetActive(true);
    EXPECT_GT(measurePeaks().right, 0);

    VideoPlayer::SetMasterVolume(0);
    EXPECT_EQ(measurePeaks().right, 0);
    VideoPlayer::SetMasterVolume(1);

    // Without a speaker, the tone is on the left as in the film.
    player->SetOutput(nullptr);
    player->Seek(0);
    ASSERT_TRUE(RunUntil([&] { return player->Time() > 0.2; }));
    EXPECT_GT(measurePeaks().left, 0.3f);
}

}  // namespace engine::test
