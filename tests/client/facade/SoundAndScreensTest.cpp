#include <gmock/gmock.h>

#include "client/facade/Assembly.h"
#include "client/facade/GlobalData.h"
#include "client/facade/media/Domains.h"
#include "client/facade/media/ReelcastPlayer.h"
#include "client/facade/sound/AudioManager.h"
#include "client/facade/sound/AudioTTS.h"
#include "engine/audio/AudioSource.h"
#include "engine/base/Log.h"
#include "engine/scene/Application.h"
#include "engine/scene/MessageBus.h"

namespace Telvo::VR::Vask::Global {

using engine::SceneObject;

TEST(Screens, PlayFromListedHostsOnly) {
    GlobalData::Instance().PlayerWhiteDomains = {"Cdn.Example.com", "https://films.test/free/",
                                                 ".dotted.test"};
    const struct {
        const char* url;
        bool allowed;
    } cases[] = {
        {"https://cdn.example.com/a.mp4", true},
        {"http://EU.CDN.example.com:8080/a.mp4", true},
        {"rtmp://cdn.example.com/live", true},
        {"https://films.dotted.test/a.mp4", true},
        {"rtmp://evil.test/live", false},
        {"https://evil.test/?x=cdn.example.com", false},
        {"https://evilcdn.example.com/a.mp4", false},
        {"https://cdn.example.com.evil.test/a.mp4", false},
        {"https://cdn.example.com@evil.test/a.mp4", false},
        {"https://evil.test\\@cdn.example.com/a.mp4", false},
        {"https://cdn.example.com\\@evil.test/a.mp4", false},
        {"https://cdn.example.com/a.mp4?who=me@home", true},
        {"https://films.test/free/a.mp4", true},
        {"https://films.test/freedom/a.mp4", false},
        {"https://films.test/free/../paid/a.mp4", false},
        {"//evil.test/a.mp4", false},
        {"films/a.mp4", true},
        {"films/../../secret", false},
        {"/etc/passwd", false},
        {"file:///a.mp4", true},
        {"", false},
    };
    const engine::AddressCheck allowed = ScreenAddressCheck();
    GlobalData::Instance().PlayerWhiteDomains.clear();
    for (const auto& c : cases) EXPECT_EQ(allowed(c.url), c.allowed) << c.url;
    EXPECT_TRUE(ScreenAddressCheck()("https://evil.test/a.mp4"));
}

class Sounds : public testing::Test {
protected:
    Sounds() {
        RegisterFacadeTypes();
        engine::ComponentType::Register<engine::AudioSource>();
        app.clock.SetManual();
    }
    AudioDefinition& Make(AudioOrigin origin, SoundType type, float volume = 1) {
        SceneObject* object = SceneObject::Create("Sound");
        object->AddComponent<engine::AudioSource>()->SetVolume(volume);
        // The definition needs an object of its own, because it may deactivate the sound's object.
        const auto sound = SceneObject::Create("Definition")->AddComponent<AudioDefinition>();
        sound->originGo = object;
        sound->originType = origin;
        sound->soundType = type;
        app.RunFrame(0.1);
        return *sound;
    }
    static float VolumeOf(const AudioDefinition& sound) {
        return sound.originGo->GetComponent<engine::AudioSource>()->Volume();
    }
    static void EndLoading() { engine::MessageBus::Get().Post("OnBigWorldFirstTimeLoadFinished"); }

    engine::Application app;
};

TEST_F(Sounds, AreSilentUntilTheWorldIsThereAndThenFollowTheUser) {
    AudioDefinition& music = Make(AudioOrigin::AudioSource, SoundType::Sound_Background, 0.8f);
    AudioDefinition& bird = Make(AudioOrigin::AudioSource, SoundType::Sound_Effect, 0.5f);
    AudioDefinition& wind = Make(AudioOrigin::AudioInObject, SoundType::Sound_Effect);
    EXPECT_EQ(VolumeOf(music), 0);
    EXPECT_EQ(VolumeOf(bird), 0);
    EXPECT_FALSE(wind.originGo->Active());

    AudioManager::Instance()->IgnoreLoadEnd = true;
    EndLoading();
    EXPECT_EQ(VolumeOf(bird), 0);
    AudioManager::Instance()->IgnoreLoadEnd = false;
    EndLoading();
    EXPECT_FLOAT_EQ(VolumeOf(music), 0.8f);
    EXPECT_FLOAT_EQ(VolumeOf(bird), 0.5f);
    EXPECT_TRUE(wind.originGo->Active());

    AudioManager::Instance()->UpdateVolumeEffect(0.5f);
    EXPECT_FLOAT_EQ(VolumeOf(bird), 0.25f);
    AudioManager::Instance()->UpdateVolumeEffect(0.01f);
    EXPECT_FALSE(wind.originGo->Active());
    AudioManager::Instance()->UpdateVolumeEffect(0.011f);
    EXPECT_TRUE(wind.originGo->Active());

    AudioDefinition& song = Make(AudioOrigin::AudioSource, SoundType::Sound_Background, 1);
    music.Owner().Destroy();
    AudioManager::Instance()->UpdateVolumeBG(0.3f);
    EXPECT_FLOAT_EQ(VolumeOf(song), 0.3f) << "the old one's end doesn't concern the new one";
}

TEST_F(Sounds, APromptThatRepeatsDoesSoFromTheStart) {
    SceneObject* object = SceneObject::Create("Prompt");
    object->SetActive(false);
    const auto source = object->AddComponent<engine::AudioSource>();
    object->AddComponent<AudioTTS>()->Loop = true;
    object->SetActive(true);
    EXPECT_TRUE(source->loop);
}

TEST_F(Sounds, AHallsScreenChoosesAmongItsStreams) {
    using namespace Conference;
    const auto hall = SceneObject::Create("Hall")->AddComponent<ReelcastPlayer>();
    engine::Logger::Shared().SetEnabled(false);
    const auto tell = [&](const std::string& text) {
        const auto pool = std::make_shared<Zuzi::QEL::MetaCore::VarPool>();
        pool->AllVars["usr.media.uri"] =
            std::make_shared<Zuzi::QEL::MetaCore::VarObj>(text, true, true, true);
        hall->ReceiveVarPool(pool, 1);
    };
    tell("[1]");
    EXPECT_FALSE(hall->UrlsReady());
    tell(
        R"({"Conference":{"headset":{"1920*2160":"file:///a.mp4"}},"Single":{"original":{"2048*1024":"file:///b.mp4"}}})");
    hall->SwitchStreamingUrl(StreamViewMode::CONFERNECE, StreamAudioMode::HEADSET,
                             StreamResolutionMode::LOW360);
    EXPECT_EQ(hall->change.streamingUrl(), "file:///a.mp4");
    tell("no streams");
    hall->SwitchStreamingUrl(StreamViewMode::SINGLE, StreamAudioMode::ORIGINAL,
                             StreamResolutionMode::HIGH360);
    EXPECT_EQ(hall->change.streamingUrl(), "file:///a.mp4") << "there is none of that size";
    hall->SwitchStreamingUrl(StreamViewMode::SINGLE, StreamAudioMode::ORIGINAL, StreamResolutionMode::LOW360);
    EXPECT_EQ(hall->change.streamingUrl(), "file:///b.mp4");
    engine::Logger::Shared().SetEnabled(true);
}

}  // namespace Telvo::VR::Vask::Global
