#include <filesystem>
#include <thread>

#include "client/core/assets/AssetsCenter.h"
#include "client/voice/AudioEffectPlayer.h"
#include "client/voice/AudioTTS.h"
#include "engine/assets/Content.h"
#include "engine/base/Settings.h"
#include "engine/device/Files.h"
#include "tests/engine/scene/Recorder.h"

namespace Telvo::Zuzi::QEL::MetaCore {
namespace {

using engine::AudioSource;
using engine::SceneObject;
using testing::ElementsAre;

/// Fixture whose shipped content has one sound: a beep of half a second, named like one of the client's
/// prompts.
class SoundsTest : public engine::test::SceneTest {
protected:
    SoundsTest() {
        const std::string source = "audiosource.prefab", content = m_folder + "/content", path = "/assets/";
        constexpr int Rate = 16000;
        engine::files::Write(content + path + beep,
                             engine::AudioClip("beep", /*frames=*/Rate / 2, /*channels=*/1, Rate).ToWav());
        engine::files::Write(content + path + source,
                             engine::files::Read(TEST_DATA "/../../../content/assets/" + source));
        engine::files::Write(content + "/settings.json", R"({"catalog":"catalog.json"})");
        engine::files::Write(content + "/catalog.json",
                             R"({"format":1,"entries":[{"key":")" + beep +
                                 R"(","kind":"sound","url":"assets/)" + beep + R"("},{"key":")" + source +
                                 R"(","kind":"template","url":"assets/)" + source + R"("}]})");
        engine::Settings::Get().content = content;
        engine::Settings::Get().headless = true;
        engine::assets::Start(app);
        engine::audio::Start(app);
    }
    ~SoundsTest() override {
        engine::audio::Stop();
        engine::Settings::Get() = {};
        std::filesystem::remove_all(m_folder);
    }
    void Run(double seconds) {
        const double end = app.clock.Time() + seconds - 1e-6;
        while (app.clock.Time() < end) {
            app.RunFrame(0.05);
            // Give other threads time to read files.
            std::this_thread::sleep_for(std::chrono::milliseconds(2));
        }
    }
    /// Returns how many audio sources are playing at the moment.
    static int CountPlayingSources() {
        int playing = 0;
        engine::Scenes::Get().Walk(/*withInactive=*/false, [&](SceneObject& object) {
            const auto source = object.GetComponent<AudioSource>();
            playing += source && source->IsPlaying();
        });
        return playing;
    }

    /// Returns how many audio sources exist, playing or not.
    static size_t CountSources() {
        return engine::Scenes::Get().FindAll<AudioSource>(/*withInactive=*/true).size();
    }

    /// The name of the beep in the content.
    const std::string beep = AssetsCenter::GetAssetsPath("Audio/Voice/beep.wav");

private:
    const std::string m_folder = testing::TempDir() + "ostrel-sounds-" + engine::ToText(getpid());
};

/// Fixture for short sounds, called effects, which AudioEffectPlayer plays. `completed` counts how many of
/// them it has reported as over.
class EffectsTest : public SoundsTest {
protected:
    AudioEffectPlayer& player = *AudioEffectPlayer::Instance();
    int completed = 0;
    const std::function<void()> onComplete = [this] { ++completed; };
};

TEST_F(EffectsTest, EffectThatCannotBePlayedIsStillCompleted) {
    // Without this template, the player can't create an audio source.
    const std::string file = engine::Settings::Get().content + "/assets/audiosource.prefab";
    std::filesystem::rename(file, file + ".away");
    player.PlayEffect(beep, onComplete);
    Run(0.4);
    EXPECT_EQ(CountPlayingSources(), 0);
    EXPECT_EQ(completed, 1);
    std::filesystem::rename(file + ".away", file);

    const auto source = SceneObject::Create("Bell")->AddComponent<AudioSource>();
    player.PlayEffect(source, beep, onComplete);
    source->Stop();
    Run(0.4);
    EXPECT_EQ(CountPlayingSources(), 0) << "the source was stopped while the sound was loading";
    EXPECT_EQ(completed, 2);

    player.PlayEffect("missing.wav", onComplete);
    player.PlayEffect(beep, onComplete);
    Run(0.4);
    EXPECT_EQ(CountPlayingSources(), 1);
    EXPECT_EQ(completed, 3) << "only the beep is still playing";
}

TEST_F(EffectsTest, EffectsPlayAtTheSameTimeAndLeaveTheirSourcesToLaterOnes) {
    // The beep takes half a second.
    player.PlayEffect(beep, onComplete);
    player.PlayEffect(beep, onComplete);
    Run(0.4);
    EXPECT_EQ(CountPlayingSources(), 2);
    EXPECT_EQ(completed, 0);
    Run(0.6);
    EXPECT_EQ(CountPlayingSources(), 0);
    EXPECT_EQ(completed, 2);

    const size_t sources = CountSources();
    player.PlayEffect(beep);
    player.PlayEffect(beep);
    player.PlayEffect(/*effectName=*/"", onComplete);
    Run(1);
    EXPECT_EQ(CountSources(), sources);
    EXPECT_EQ(completed, 2) << "an effect without a name is ignored";
}

TEST_F(SoundsTest, PromptReportsThatItHasEndedOrIsMissingButNotThatItWasStopped) {
    SceneObject* object = SceneObject::Create("Voice");
    const auto source = object->AddComponent<AudioSource>();
    const auto prompt = object->AddComponent<AudioTTS>();
    engine::test::Lines reports;
    prompt->OnTTSError += [&](const std::string&) { reports.push_back("missing"); };
    prompt->OnPlayEnd += [&] { reports.push_back("ended"); };

    // The beep takes half a second. Its end is reported up to a second late.
    prompt->Play("beep");
    Run(0.3);
    EXPECT_TRUE(source->IsPlaying());
    Run(2);
    EXPECT_THAT(reports, ElementsAre("ended"));

    prompt->Play("nothing");
    Run(0.5);
    EXPECT_THAT(reports, ElementsAre("ended", "missing"));

    // The second beep replaces the first one, and is stopped while it loads.
    prompt->Play("beep");
    Run(0.3);
    prompt->Play("beep");
    prompt->Stop();
    Run(2);
    EXPECT_THAT(reports, ElementsAre("ended", "missing"));
}

}  // namespace
}  // namespace Telvo::Zuzi::QEL::MetaCore
