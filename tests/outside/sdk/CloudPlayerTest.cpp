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

class CloudPlayerTest : public engine::test::SceneTest {
protected:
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
        Frames(2);
        engine::media::Stop();
        engine::render::Stop();
        engine::audio::Stop();
        engine::Settings::Get() = {};
    }

    void Listen(const char* set, const char* method, Codes& codes) {
        player.Call(set, JavaObject("Listener", {{method, [this, &codes](const JavaArguments& with) {
                                                      std::lock_guard lock(mutex);
                                                      codes.push_back(with.At<int32_t>(1));
                                                      return JavaValue(true);
                                                  }}}));
    }
    /// Waits for these codes, because the SDK reports them a little later, from its own thread.
    void Expect(Codes& codes, const Codes& wanted) {
        for (int i = 0; i < 1000; ++i) {
            std::this_thread::sleep_for(std::chrono::milliseconds(5));
            std::lock_guard lock(mutex);
            if (codes.size() >= wanted.size()) break;
        }
        std::lock_guard lock(mutex);
        EXPECT_EQ(std::exchange(codes, {}), wanted);
    }
    void Open(const std::string& address) {
        player.Call("setDataSource", address);
        player.Call<int32_t>("prepareAsyncOrbix");
    }
    int32_t State() const { return player.Call<int32_t>("getPlayerState"); }
    void Frames(int count) {
        for (; count > 0; --count) {
            app.RunFrame(0.02);
            std::this_thread::sleep_for(std::chrono::milliseconds(3));
        }
    }
    bool Reaches(int32_t state) {
        for (int i = 0; i < 5000 && State() != state; ++i) Frames(1);
        return State() == state;
    }

    JavaObject player;
    std::mutex mutex;
    Codes infos, errors;
    std::string texts;
};

TEST_F(CloudPlayerTest, StartsByItselfAndReportsAllTheWay) {
    EXPECT_EQ(State(), 0);
    Open(TestFilm{}.Write("cloud.ts"));
    EXPECT_EQ(player.Call<int32_t>("createSurfaceForOrbix"), 0);
    EXPECT_EQ(player.Call<int32_t>("getOesTexForOribx"), 0);
    ASSERT_TRUE(Reaches(3));
    ASSERT_TRUE(Reaches(4));
    Frames(10);
    Expect(infos, Codes{700, 700, 200, 700, 700, 400, 402, 403});
    EXPECT_NE(texts.find("x264"), std::string::npos);
    EXPECT_NEAR(static_cast<double>(player.Call<int64_t>("getDuration")), 2000, 50);
    player.Call("updateTexForOrbix");
    EXPECT_GT(player.Call<int32_t>("getOesTexForOribx"), 0);
    EXPECT_EQ(player.Call<int32_t>("getVideoWidth"), 64);

    player.Call("pause");
    EXPECT_EQ(State(), 5);
    player.Call("seekTo", int64_t{1500});
    Frames(30);
    Expect(infos, Codes{700, 600});
    player.Call("start");
    ASSERT_TRUE(Reaches(6));
    Expect(infos, Codes{700, 700, 300});
    player.Call("seekTo", int64_t{0});
    EXPECT_EQ(State(), 4) << "a jump from the end plays again";
    Frames(30);
    Expect(infos, Codes{700, 600});
    player.Call("release");
    Frames(10);
    Expect(infos, Codes{});
}

TEST_F(CloudPlayerTest, CanBePausedBeforeItStartsAndFails) {
    Open(TestFilm{}.Write("cloud.ts"));
    ASSERT_TRUE(Reaches(3));
    player.Call("pause");
    Frames(20);
    EXPECT_EQ(State(), 5);
    EXPECT_EQ(player.Call<int64_t>("getCurrentPosition"), 0);
    player.Call("start");
    Frames(20);
    EXPECT_GT(player.Call<int64_t>("getCurrentPosition"), 200);
    Open("/nowhere");
    ASSERT_TRUE(Reaches(8));
    Expect(errors, Codes{-1004});
}

TEST_F(CloudPlayerTest, ItsSoundComesFromWhereTheScreenIs) {
    const auto hear = [&] {
        player.Call("seekTo", int64_t{0});
        Frames(30);
        engine::audio::BeginOutputRecording();
        Frames(10);
        const auto heard = engine::audio::EndOutputRecording();
        float sums[2] = {};
        for (size_t i = 0; i < heard->Samples().size(); ++i) sums[i % 2] += std::abs(heard->Samples()[i]);
        return sums[1] / (sums[0] + sums[1]);
    };
    Open(TestFilm{}.Write("cloud.ts"));
    player.Call("setYawAndPitch", 270.0f, 0.0f);
    ASSERT_TRUE(Reaches(4));
    EXPECT_LT(hear(), 0.1f) << "a tone in the film's left ear";
    player.Call("enableWanos", true);
    EXPECT_GT(hear(), 0.6f) << "with the screen on the right";
}

}  // namespace outside
