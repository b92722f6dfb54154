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

// --- Films on screens

TEST(Screens, FilmIsAllowedOnlyFromListedHostOrShippedContent) {
    const struct {
        const char* what;
        const char* url;
        bool allowed;
    } cases[] = {
        {"listed host, in small letters", "https://cdn.example.com/a.mp4", true},
        {"subdomain with a port", "http://EU.CDN.example.com:8080/a.mp4", true},
        {"listed host with another scheme", "rtmp://cdn.example.com/live", true},
        {"subdomain of an entry that begins with a dot", "https://films.dotted.test/a.mp4", true},
        {"listed host with an @ in the query", "https://cdn.example.com/a.mp4?who=me@home", true},

        {"another host", "rtmp://evil.test/live", false},
        {"listed host only in the query", "https://evil.test/?x=cdn.example.com", false},
        {"host that ends like a listed one", "https://evilcdn.example.com/a.mp4", false},
        {"host that begins like a listed one", "https://cdn.example.com.evil.test/a.mp4", false},
        {"listed host as user name", "https://cdn.example.com@evil.test/a.mp4", false},
        {"backslash before the listed host", "https://evil.test\\@cdn.example.com/a.mp4", false},
        {"backslash after the listed host", "https://cdn.example.com\\@evil.test/a.mp4", false},
        {"another host without a scheme", "//evil.test/a.mp4", false},

        {"listed folder", "https://films.test/free/a.mp4", true},
        {"folder that begins like the listed one", "https://films.test/freedom/a.mp4", false},
        {"path that leaves the listed folder", "https://films.test/free/../paid/a.mp4", false},

        {"shipped film", "films/a.mp4", true},
        {"path that leaves the shipped content", "films/../../secret", false},
        {"absolute path", "/etc/passwd", false},
        {"URL of a file", "file:///a.mp4", true},
        {"nothing", "", false},
    };
    GlobalData::Instance().PlayerWhiteDomains = {"Cdn.Example.com", "https://films.test/free/",
                                                 ".dotted.test"};
    const engine::AddressCheck isAllowed = ScreenAddressCheck();
    // The check has its own copy of the list.
    GlobalData::Instance().PlayerWhiteDomains.clear();
    for (const auto& c : cases) EXPECT_EQ(isAllowed(c.url), c.allowed) << c.what;
}

TEST(Screens, EmptyListAllowsAllHosts) {
    GlobalData::Instance().PlayerWhiteDomains.clear();
    EXPECT_TRUE(ScreenAddressCheck()("https://evil.test/a.mp4"));
}

// --- Sounds

/// Fixture for sounds in a scene. The world hasn't been loaded yet, so the manager's volumes are 0.
class Sounds : public testing::Test {
protected:
    Sounds() {
        RegisterFacadeTypes();
        engine::ComponentType::Register<engine::AudioSource>();
        app.clock.SetManual();
    }
    /// Creates a sound with this volume of its own, and runs a frame, in which the manager takes it over.
    AudioDefinition& CreateSoundAndRunFrame(AudioOrigin origin, SoundType type, float volume = 1) {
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
    /// Reports that the world has been loaded, which sets the manager's volumes to 1.
    static void ReportLoadedWorld() { engine::MessageBus::Get().Post("OnBigWorldFirstTimeLoadFinished"); }

    engine::Application app;
};

TEST_F(Sounds, SoundsAreSilentUntilWorldIsLoaded) {
    AudioDefinition& music =
        CreateSoundAndRunFrame(AudioOrigin::AudioSource, SoundType::Sound_Background, 0.8f);
    AudioDefinition& bird = CreateSoundAndRunFrame(AudioOrigin::AudioSource, SoundType::Sound_Effect, 0.5f);
    // The manager can't change the volume of this sound, so it deactivates its object.
    AudioDefinition& wind = CreateSoundAndRunFrame(AudioOrigin::AudioInObject, SoundType::Sound_Effect);
    EXPECT_EQ(VolumeOf(music), 0);
    EXPECT_EQ(VolumeOf(bird), 0);
    EXPECT_FALSE(wind.originGo->Active());

    // The manager can be told to ignore the end of loading.
    AudioManager::Instance()->IgnoreLoadEnd = true;
    ReportLoadedWorld();
    EXPECT_EQ(VolumeOf(bird), 0);

    // Now each sound gets its own volume.
    AudioManager::Instance()->IgnoreLoadEnd = false;
    ReportLoadedWorld();
    EXPECT_FLOAT_EQ(VolumeOf(music), 0.8f);
    EXPECT_FLOAT_EQ(VolumeOf(bird), 0.5f);
    EXPECT_TRUE(wind.originGo->Active());
}

TEST_F(Sounds, EffectsFollowTheUsersVolume) {
    AudioDefinition& bird = CreateSoundAndRunFrame(AudioOrigin::AudioSource, SoundType::Sound_Effect, 0.5f);
    AudioDefinition& wind = CreateSoundAndRunFrame(AudioOrigin::AudioInObject, SoundType::Sound_Effect);
    ReportLoadedWorld();

    // The user's volume is relative to the sound's own.
    AudioManager::Instance()->UpdateVolumeEffect(0.5f);
    EXPECT_FLOAT_EQ(VolumeOf(bird), 0.25f);

    // Up to 0.01, a volume counts as silent.
    AudioManager::Instance()->UpdateVolumeEffect(0.01f);
    EXPECT_FALSE(wind.originGo->Active());
    AudioManager::Instance()->UpdateVolumeEffect(0.011f);
    EXPECT_TRUE(wind.originGo->Active());
}

TEST_F(Sounds, NewMusicFollowsTheVolumeAfterOldMusicIsDestroyed) {
    AudioDefinition& oldMusic =
        CreateSoundAndRunFrame(AudioOrigin::AudioSource, SoundType::Sound_Background, 0.8f);
    ReportLoadedWorld();
    AudioDefinition& newMusic =
        CreateSoundAndRunFrame(AudioOrigin::AudioSource, SoundType::Sound_Background, 1);
    oldMusic.Owner().Destroy();

    AudioManager::Instance()->UpdateVolumeBG(0.3f);
    EXPECT_FLOAT_EQ(VolumeOf(newMusic), 0.3f);
}

TEST_F(Sounds, LoopingPromptMakesItsSourceLoop) {
    SceneObject* object = SceneObject::Create("Prompt");
    object->SetActive(false);
    const auto source = object->AddComponent<engine::AudioSource>();
    object->AddComponent<AudioTTS>()->Loop = true;

    object->SetActive(true);
    EXPECT_TRUE(source->loop);
}

// --- The screen of a conference hall

TEST_F(Sounds, HallPlaysTheChosenStreamIfThereIsOne) {
    using namespace Conference;
    const auto hall = SceneObject::Create("Hall")->AddComponent<ReelcastPlayer>();
    engine::Logger::Shared().SetEnabled(false);
    // The server sends the list of streams as a variable of the hall.
    const auto receiveStreams = [&](const std::string& text) {
        const auto pool = std::make_shared<Zuzi::QEL::MetaCore::VarPool>();
        pool->AllVars["usr.media.uri"] =
            std::make_shared<Zuzi::QEL::MetaCore::VarObj>(text, true, true, true);
        hall->ReceiveVarPool(pool, 1);
    };

    receiveStreams("[1]");  // not a list of streams
    EXPECT_FALSE(hall->UrlsReady());

    // The keys are the view, the sound and the size. The conference has only the size 1920*2160, whatever the
    // resolution.
    receiveStreams(
        R"({"Conference":{"headset":{"1920*2160":"file:///a.mp4"}},"Single":{"original":{"2048*1024":"file:///b.mp4"}}})");
    hall->SwitchStreamingUrl(StreamViewMode::CONFERNECE, StreamAudioMode::HEADSET,
                             StreamResolutionMode::LOW360);
    EXPECT_EQ(hall->change.streamingUrl(), "file:///a.mp4");

    // A damaged list changes nothing. The old one has no single view with a high resolution, so the stream
    // stays.
    receiveStreams("no streams");
    hall->SwitchStreamingUrl(StreamViewMode::SINGLE, StreamAudioMode::ORIGINAL,
                             StreamResolutionMode::HIGH360);
    EXPECT_EQ(hall->change.streamingUrl(), "file:///a.mp4");

    // LOW360 stands for the size 2048*1024.
    hall->SwitchStreamingUrl(StreamViewMode::SINGLE, StreamAudioMode::ORIGINAL, StreamResolutionMode::LOW360);
    EXPECT_EQ(hall->change.streamingUrl(), "file:///b.mp4");
    engine::Logger::Shared().SetEnabled(true);
}

}  // namespace Telvo::VR::Vask::Global
