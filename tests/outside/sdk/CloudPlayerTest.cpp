#include <chrono>
#include <mutex>
#include <thread>

#include "engine/audio/AudioSource.h"
#include "engine/base/Settings.h"
#include "engine/device/Java.h"
#include "engine/media/VideoPlayer.h"
#include "engine/render/Drawing.h"
#include "outside/sdk/Classes.h"
#include "tests/engine/media/TestFilm.h"
#include "tests/engine/scene/Recorder.h"

namespace outside {

using engine::JavaArguments;
using engine::JavaObject;
using engine::JavaValue;
using engine::test::TestFilm;

/// Fixture with a player that has no film yet. Its listeners collect what it reports.
class CloudPlayerTest : public engine::test::SceneTest {
protected:
    // The numbers that the client knows: the player's states, its messages for the "onInfo" listener, and the
    // code for a film that can't be opened.
    enum State : int32_t { Idle = 0, Prepared = 3, Started = 4, Paused = 5, Completed = 6, Error = 8 };
    enum Info : int32_t {
        IsPrepared = 200,
        HasCompleted = 300,
        SizeChanged = 400,
        PicturesStarted = 402,
        SoundStarted = 403,
        SeekComplete = 600,
        StateChanged = 700
    };
    static constexpr int32_t CantRead = -1004;
    using Codes = std::vector<int32_t>;

    CloudPlayerTest() {
        engine::Settings::Get().headless = true;
        engine::render::Start(app);
        engine::audio::Start(app);
        engine::media::Start(app);
        engine::java::HasClass("");
        ProvideCloudPlayer();
        player = engine::java::New("com.telvo.cloud.media.player.TLCloudMediaPlayer", JavaObject());
        Listen("setOnInfoListener", "onInfo", infos);
        Listen("setOnErrorListener", "onError", errors);
        player.Call("setOnSEIListener", JavaObject("Listener", {{"onSEI", [this](const JavaArguments& with) {
                                                                     std::lock_guard lock(mutex);
                                                                     texts += with.At<std::string>(1);
                                                                     return JavaValue(true);
                                                                 }}}));
    }
    ~CloudPlayerTest() override {
        player.Call("release");
        RunFrames(2);
        engine::media::Stop();
        engine::render::Stop();
        engine::audio::Stop();
        engine::Settings::Get() = {};
    }

    /// Lets the player add the codes that it reports to `codes`.
    void Listen(const char* set, const char* method, Codes& codes) {
        player.Call(set, JavaObject("Listener", {{method, [this, &codes](const JavaArguments& with) {
                                                      std::lock_guard lock(mutex);
                                                      codes.push_back(with.At<int32_t>(1));
                                                      return JavaValue(true);
                                                  }}}));
    }
    /// Expects that exactly these codes were reported since the last call. Waits for them, because the SDK
    /// reports them a little later, from its own thread.
    void ExpectNewCodes(Codes& codes, const Codes& expected) {
        for (int i = 0; i < 1000; ++i) {
            std::this_thread::sleep_for(std::chrono::milliseconds(5));
            std::lock_guard lock(mutex);
            if (codes.size() >= expected.size()) break;
        }
        std::lock_guard lock(mutex);
        EXPECT_EQ(std::exchange(codes, {}), expected);
    }
    void Open(const std::string& address) {
        player.Call("setDataSource", address);
        player.Call<int32_t>("prepareAsyncOrbix");
    }
    int32_t CurrentState() const { return player.Call<int32_t>("getPlayerState"); }
    /// Runs frames of 20 ms.
    void RunFrames(int count) {
        for (; count > 0; --count) {
            app.RunFrame(0.02);
            std::this_thread::sleep_for(std::chrono::milliseconds(3));
        }
    }
    /// Runs frames until the player has this state, but at most 5000. Returns whether it has.
    bool RunUntil(State state) {
        for (int i = 0; i < 5000 && CurrentState() != state; ++i) RunFrames(1);
        return CurrentState() == state;
    }
    /// Opens a film of two seconds, which starts by itself after a moment.
    void OpenFilm() { Open(TestFilm{}.Write("cloud.ts")); }
    /// Runs frames until the film plays, and takes the codes that were reported since it was opened.
    void RunUntilFilmPlays() {
        ASSERT_TRUE(RunUntil(Prepared));
        ASSERT_TRUE(RunUntil(Started));
        RunFrames(10);
        // The first two states are for the address and for the preparation.
        ExpectNewCodes(infos, {StateChanged, StateChanged, IsPrepared, StateChanged, StateChanged,
                               SizeChanged, PicturesStarted, SoundStarted});
    }

    JavaObject player;
    std::mutex mutex;
    Codes infos, errors;
    /// The texts in the film's video stream.
    std::string texts;
};

TEST_F(CloudPlayerTest, FilmStartsByItselfAndCanBePausedAndSought) {
    constexpr int32_t Success = 0, NoTexture = 0;
    EXPECT_EQ(CurrentState(), Idle);
    OpenFilm();
    EXPECT_EQ(player.Call<int32_t>("createSurfaceForOrbix"), Success);
    EXPECT_EQ(player.Call<int32_t>("getOesTexForOribx"), NoTexture);

    // The film lasts 2000 ms, is 64 pixels wide, and names its encoder.
    RunUntilFilmPlays();
    EXPECT_NEAR(static_cast<double>(player.Call<int64_t>("getDuration")), 2000, 50);
    EXPECT_EQ(player.Call<int32_t>("getVideoWidth"), 64);
    EXPECT_NE(texts.find("x264"), std::string::npos);
    player.Call("updateTexForOrbix");
    EXPECT_GT(player.Call<int32_t>("getOesTexForOribx"), NoTexture);

    // Pause, and jump to half a second before the end.
    player.Call("pause");
    EXPECT_EQ(CurrentState(), Paused);
    player.Call("seekTo", int64_t{1500});
    RunFrames(30);
    ExpectNewCodes(infos, {StateChanged, SeekComplete});

    // Play the rest. The states are Started and Completed.
    player.Call("start");
    ASSERT_TRUE(RunUntil(Completed));
    ExpectNewCodes(infos, {StateChanged, StateChanged, HasCompleted});

    // After a jump from the end, the film plays again.
    player.Call("seekTo", int64_t{0});
    EXPECT_EQ(CurrentState(), Started);
    RunFrames(30);
    ExpectNewCodes(infos, {StateChanged, SeekComplete});

    // After its release, the player reports nothing more.
    player.Call("release");
    RunFrames(10);
    ExpectNewCodes(infos, {});
}

TEST_F(CloudPlayerTest, FilmPausedBeforeItsStartWaitsAndAMissingOneIsAnError) {
    OpenFilm();
    ASSERT_TRUE(RunUntil(Prepared));

    player.Call("pause");
    RunFrames(20);
    EXPECT_EQ(CurrentState(), Paused);
    EXPECT_EQ(player.Call<int64_t>("getCurrentPosition"), 0);

    // 20 frames have 400 ms.
    player.Call("start");
    RunFrames(20);
    EXPECT_GT(player.Call<int64_t>("getCurrentPosition"), 200);

    // While this film plays, the client opens one that doesn't exist.
    Open("/nowhere");
    ASSERT_TRUE(RunUntil(Error));
    ExpectNewCodes(errors, {CantRead});
}

TEST_F(CloudPlayerTest, SpatialSoundComesFromTheDirectionOfTheScreen) {
    // Plays the film's beginning, and returns the right ear's share of the sound, from 0 to 1.
    const auto measureRightShare = [&] {
        player.Call("seekTo", int64_t{0});
        RunFrames(30);
        engine::audio::BeginOutputRecording();
        RunFrames(10);
        const auto heard = engine::audio::EndOutputRecording();
        // The samples are for the left and the right ear in turn.
        float left = 0, right = 0;
        for (size_t i = 0; i < heard->Samples().size(); ++i)
            (i % 2 == 0 ? left : right) += std::abs(heard->Samples()[i]);
        return right / (left + right);
    };
    // The screen is on the right, but the film has its sound on the left.
    OpenFilm();
    player.Call("setYawAndPitch", /*yaw=*/270.0f, /*pitch=*/0.0f);
    ASSERT_TRUE(RunUntil(Started));
    EXPECT_LT(measureRightShare(), 0.1f);

    constexpr bool IsSpatial = true;
    player.Call("enableWanos", IsSpatial);
    EXPECT_GT(measureRightShare(), 0.6f);
}

}  // namespace outside
