#include "engine/media/VideoPlayer.h"

#include <thread>

#include "engine/audio/AudioSource.h"
#include "engine/base/Settings.h"
#include "tests/engine/media/TestFilm.h"
#include "tests/engine/scene/Recorder.h"

namespace engine::test {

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
    void Frames(int count) {
        for (; count > 0; --count) {
            app.RunFrame(0.02);
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        }
    }
    template <typename Condition>
    bool Until(Condition condition) {
        for (int i = 0; i < 10000; ++i, Frames(1)) {
            if (condition()) return true;
        }
        return false;
    }
    /// Runs this many frames, and returns the loudest samples of the left and the right channel.
    std::pair<float, float> Hear(int frames) {
        audio::BeginOutputRecording();
        Frames(frames);
        const Asset<AudioClip> heard = audio::EndOutputRecording();
        float most[2] = {};
        for (size_t i = 0; i < heard->Samples().size(); ++i)
            most[i % 2] = std::max(most[i % 2], std::abs(heard->Samples()[i]));
        return {most[0], most[1]};
    }

    SceneObject* screen = SceneObject::Create("Screen");
    VideoPlayer* player = nullptr;
    Lines events;
};

TEST_F(VideoPlayerTest, TellsWhatHappensAndHoldsOnWhileItIsHidden) {
    EXPECT_FALSE(player->HasMedia());
    player->Play();
    player->Seek(1);
    player->Open(TestFilm{}.Write("player.ts"), false);
    EXPECT_TRUE(player->HasMedia());
    ASSERT_TRUE(Until([&] { return player->CanPlay(); }));
    EXPECT_TRUE(player->IsPaused());
    EXPECT_EQ(NumberOf(player->Picture()), 0) << "its first picture is there before it plays";
    EXPECT_EQ(events, (Lines{"ReadyToPlay", "FirstFrameReady"}));
    player->Play();
    ASSERT_TRUE(Until([&] { return player->Time() > 0.5; }));

    const auto hold = [&](auto hide, auto show) {
        hide();
        const double time = player->Time();
        Frames(20);
        EXPECT_EQ(player->Time(), time);
        show();
        Frames(20);
        return player->Time() - time;
    };
    const auto off = [&] { screen->SetActive(false); };
    const auto on = [&] { screen->SetActive(true); };
    EXPECT_NEAR(hold(off, on), 0.4, 0.1);
    EXPECT_NEAR(hold([&] { app.SetPaused(true); }, [&] { app.SetPaused(false); }), 0.4, 0.1);
    const auto appear = [&] {
        app.SetPaused(true);
        screen->SetActive(false);
        screen->SetActive(true);
    };
    EXPECT_NEAR(hold(appear, [&] { app.SetPaused(false); }), 0.4, 0.1) << "also what begins meanwhile";
    player->Pause();
    EXPECT_EQ(hold(off, on), 0) << "what was paused stays so";

    player->Play();
    ASSERT_TRUE(Until([&] { return player->IsFinished(); }));
    EXPECT_FALSE(player->IsPlaying());
    EXPECT_EQ(events.back(), "FinishedPlaying");
    player->Open("/nowhere", true);
    ASSERT_TRUE(Until([&] { return events.back() == "Error 100"; }));
    player->Close();
    EXPECT_FALSE(player->Picture());
}

TEST_F(VideoPlayerTest, EveryPictureCanBeHadAndThePaceBeChanged) {
    std::vector<int> told, seen;
    player->frameReady += {screen, [&](int number) {
                               told.push_back(number);
                               seen.push_back(NumberOf(player->Picture()));
                               player->Pause();
                           }};
    player->Open(TestFilm{}.Write("each.ts"), true);
    // Runs a long frame, as a slow listener would cause.
    const auto step = [&] {
        app.RunFrame(0.3);
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    };
    for (int i = 0; i < 1000 && told.size() < 10; ++i) {
        const size_t before = told.size();
        step();
        const size_t count = told.size();
        if (count == before) continue;
        step();
        EXPECT_EQ(told.size(), count) << "paused, it holds the next one back";
        player->Play();
    }
    EXPECT_EQ(told, (std::vector<int>{0, 1, 2, 3, 4, 5, 6, 7, 8, 9}));
    EXPECT_EQ(seen, told);

    // Play the rest. The sound is a little longer than the video.
    player->frameReady.Clear();
    player->frameReady += {screen, [&](int number) { told.push_back(number); }};
    player->Play();
    ASSERT_TRUE(Until([&] { return player->IsFinished(); }));
    EXPECT_EQ(told.size(), 50u);

    player->frameReady.Clear();
    for (const auto& [speed, expected] : {std::pair(0.5f, 0.2), {2.0f, 0.8}}) {
        player->speed = speed;
        player->Seek(0);
        player->Play();
        ASSERT_TRUE(Until([&] { return player->Time() > 0.1; }));
        const double time = player->Time();
        Frames(20);
        EXPECT_NEAR(player->Time() - time, expected, 0.1) << speed;
        EXPECT_TRUE(Until([&] { return player->IsFinished(); })) << speed;
    }
}

TEST_F(VideoPlayerTest, ItsSoundComesFromItsPlace) {
    SceneObject::Create("Ears")->AddComponent<AudioListener>();
    SceneObject* speaker = SceneObject::Create("Speaker");
    speaker->Transform().SetPosition({5, 0, 0});
    player->SetOutput(speaker->AddComponent<AudioSource>());
    player->loop = true;
    player->Open(TestFilm{}.Write("place.ts"), true);
    ASSERT_TRUE(Until([&] { return player->Time() > 0.2; }));
    const auto [left, right] = Hear(20);
    EXPECT_GT(right, left * 1.5f) << "although the film has it in the left ear";
    speaker->SetActive(false);
    Frames(2);
    EXPECT_EQ(Hear(10).second, 0);
    speaker->SetActive(true);
    Frames(10);
    EXPECT_GT(Hear(10).second, 0) << "it is heard again with its source";
    VideoPlayer::SetMasterVolume(0);
    Frames(2);
    EXPECT_EQ(Hear(10).second, 0);
    VideoPlayer::SetMasterVolume(1);
    player->SetOutput(nullptr);
    player->Seek(0);
    ASSERT_TRUE(Until([&] { return player->Time() > 0.2; }));
    EXPECT_GT(Hear(10).first, 0.3f) << "without a place, each ear gets its own";
}

}  // namespace engine::test
