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
using testing::IsEmpty;

/// Fixture whose shipped content has one sound: a beep of half a second, named like one of the client's
/// prompts.
class SoundsTest : public engine::test::SceneTest {
protected:
    SoundsTest() {
        const std::string beep = AssetsCenter::GetAssetsPath("Audio/Voice/beep.wav");
        const std::string source = "audiosource.prefab", content = m_folder + "/content", path = "/assets/";
        engine::files::Write(content + path + beep, engine::AudioClip("beep", 8000, 1, 16000).ToWav());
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
        m_beep = beep;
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
        engine::Scenes::Get().Walk(false, [&](SceneObject& object) {
            const auto source = object.GetComponent<AudioSource>();
            playing += source && source->IsPlaying();
        });
        return playing;
    }

    /// The name of the sound in the content.
    std::string m_beep;

private:
    const std::string m_folder = testing::TempDir() + "ostrel-sounds-" + engine::ToText(getpid());
};

/// Fixture for short sounds, which AudioEffectPlayer plays. `completed` counts how many of them have ended.
class EffectsTest : public SoundsTest {
protected:
    AudioEffectPlayer& player = *AudioEffectPlayer::Instance();
    int completed = 0;
    const std::function<void()> onComplete = [this] { ++completed; };
};

TEST_F(EffectsTest, EffectEndsSilentlyWhileTheTemplateForSourcesIsMissing) {
    const std::string file = engine::Settings::Get().content + "/assets/audiosource.prefab";
    std::filesystem::rename(file, file + ".away");
    player.PlayEffect(m_beep, onComplete);
    Run(0.4);
    EXPECT_EQ(CountPlayingSources(), 0);
    EXPECT_EQ(completed, 1);

    // Once the file is back, the template is loaded.
    std::filesystem::rename(file + ".away", file);
    player.PlayEffect(m_beep, onComplete);
    Run(0.4);
    EXPECT_EQ(CountPlayingSources(), 1);
}

TEST_F(EffectsTest, EffectsPlayAtTheSameTimeAndLeaveTheirSourcesToLaterOnes) {
    // An effect without a name is ignored.
    player.PlayEffect("", onComplete);
    player.PlayEffect(m_beep, onComplete);
    player.PlayEffect(m_beep, onComplete);
    Run(0.4);
    EXPECT_EQ(CountPlayingSources(), 2);
    EXPECT_EQ(completed, 0);

    // The beep takes half a second.
    Run(0.6);
    EXPECT_EQ(completed, 2);
    EXPECT_EQ(CountPlayingSources(), 0);

    // The next two need no further sources. One of them has no sound, which counts as completed.
    const size_t sources = app.GetScenes().FindAll<AudioSource>(true).size();
    player.PlayEffect("no.wav", onComplete);
    player.PlayEffect(m_beep);
    Run(1);
    EXPECT_EQ(completed, 3);
    EXPECT_EQ(app.GetScenes().FindAll<AudioSource>(true).size(), sources);
}

TEST_F(EffectsTest, SourceThatIsStoppedWhileItsSoundLoadsStaysSilent) {
    const auto source = SceneObject::Create("Bell")->AddComponent<AudioSource>();
    player.PlayEffect(source, m_beep, onComplete);
    source->Stop();
    Run(0.2);
    EXPECT_EQ(CountPlayingSources(), 0);
    EXPECT_EQ(completed, 1);
}

TEST_F(SoundsTest, PromptReportsItsEndOrThatItIsMissing) {
    SceneObject* object = SceneObject::Create("Voice");
    const auto source = object->AddComponent<AudioSource>();
    const auto voice = object->AddComponent<AudioTTS>();
    engine::test::Lines heard;
    voice->OnTTSError += [&](const std::string&) { heard.push_back("missing"); };
    voice->OnPlayEnd += [&] { heard.push_back("end"); };

    // The beep stands for a prompt.
    voice->Play("beep");
    Run(0.3);
    EXPECT_TRUE(source->IsPlaying());
    Run(2);
    EXPECT_THAT(heard, ElementsAre("end"));

    // The second of these prompts replaces the first one, and is stopped while it loads. So neither ends.
    voice->Play("beep");
    Run(0.3);
    voice->Play("beep");
    voice->Stop();
    Run(2);
    EXPECT_THAT(heard, ElementsAre("end"));

    voice->Play("nothing");
    Run(0.5);
    EXPECT_THAT(heard, ElementsAre("end", "missing"));
}

}  // namespace
}  // namespace Telvo::Zuzi::QEL::MetaCore
