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
    GlobalData::Instance().PlayerWhiteDomains = {"Cdn.Example.com", "https://films.test/free/",
                                                 ".dotted.test"};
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
        {"empty URL", "", false},
    };
    const engine::AddressCheck isAllowed = ScreenAddressCheck();
    GlobalData::Instance().PlayerWhiteDomains.clear();  // the check has its own copy of the list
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
    // The next two functions create a sound with this volume of its own. The manager sets its real volume.
    AudioDefinition& AddMusic(float ownVolume) {
        return AddSound(AudioOrigin::AudioSource, SoundType::Sound_Background, ownVolume);
    }
    AudioDefinition& AddEffect(float ownVolume) {
        return AddSound(AudioOrigin::AudioSource, SoundType::Sound_Effect, ownVolume);
    }
    static float VolumeOf(const AudioDefinition& sound) {
        return sound.originGo->GetComponent<engine::AudioSource>()->Volume();
    }
    /// Creates an object that can be heard while it's active. The manager deactivates it to silence it.
    SceneObject& AddAudibleObject() {
        return *AddSound(AudioOrigin::AudioInObject, SoundType::Sound_Effect, /*ownVolume=*/1).originGo;
    }
    /// Reports that the world has been loaded, which sets the manager's volumes to 1.
    static void ReportLoadedWorld() { engine::MessageBus::Get().Post("OnBigWorldFirstTimeLoadFinished"); }

    engine::Application app;

private:
    AudioDefinition& AddSound(AudioOrigin origin, SoundType type, float ownVolume) {
        SceneObject* object = SceneObject::Create("Sound");
        object->AddComponent<engine::AudioSource>()->SetVolume(ownVolume);
        // The definition needs an object of its own, because the manager may deactivate the sound's object.
        const auto sound = SceneObject::Create("Definition")->AddComponent<AudioDefinition>();
        sound->originGo = object;
        sound->originType = origin;
        sound->soundType = type;
        app.RunFrame(0.1);  // the manager takes the sound over
        return *sound;
    }
};

TEST_F(Sounds, SoundsAreSilentUntilWorldIsLoaded) {
    const AudioDefinition &music = AddMusic(0.8f), &bird = AddEffect(0.5f);
    const SceneObject& waterfall = AddAudibleObject();
    AudioManager::Instance()->IgnoreLoadEnd = true;
    ReportLoadedWorld();
    EXPECT_EQ(VolumeOf(music), 0);
    EXPECT_EQ(VolumeOf(bird), 0);
    EXPECT_FALSE(waterfall.Active());

    AudioManager::Instance()->IgnoreLoadEnd = false;
    ReportLoadedWorld();
    EXPECT_FLOAT_EQ(VolumeOf(music), 0.8f);
    EXPECT_FLOAT_EQ(VolumeOf(bird), 0.5f);
    EXPECT_TRUE(waterfall.Active());
}

TEST_F(Sounds, EffectsFollowTheUsersVolume) {
    const AudioDefinition& bird = AddEffect(0.5f);
    const SceneObject& waterfall = AddAudibleObject();
    AudioManager::Instance()->UpdateVolumeEffect(0.4f);
    EXPECT_FLOAT_EQ(VolumeOf(bird), 0.2f);

    // Up to one percent, the volume counts as silence.
    AudioManager::Instance()->UpdateVolumeEffect(0.01f);
    EXPECT_FALSE(waterfall.Active());
    AudioManager::Instance()->UpdateVolumeEffect(0.011f);
    EXPECT_TRUE(waterfall.Active());
}

TEST_F(Sounds, NewMusicFollowsTheVolumeAfterOldMusicIsDestroyed) {
    const AudioDefinition &oldMusic = AddMusic(1), &newMusic = AddMusic(1);
    oldMusic.Owner().Destroy();
    AudioManager::Instance()->UpdateVolumeBG(0.3f);
    EXPECT_FLOAT_EQ(VolumeOf(newMusic), 0.3f);
}

TEST_F(Sounds, SourceOfLoopingVoicePromptLoops) {
    SceneObject* object = SceneObject::Create("Prompt");
    object->SetActive(false);
    const auto source = object->AddComponent<engine::AudioSource>();
    object->AddComponent<AudioTTS>()->Loop = true;
    object->SetActive(true);
    EXPECT_TRUE(source->loop);
}

// --- The screen of a conference hall

/// Fixture with a hall whose screen can show streams. The server sends a list of them.
class HallTest : public Sounds {
protected:
    using View = Conference::StreamViewMode;
    using Audio = Conference::StreamAudioMode;
    using Resolution = Conference::StreamResolutionMode;

    HallTest() { engine::Logger::Shared().SetEnabled(false); }  // damaged lists are logged
    ~HallTest() override { engine::Logger::Shared().SetEnabled(true); }

    void ReceiveStreams(const std::string& list) {
        const auto variables = std::make_shared<Zuzi::QEL::MetaCore::VarPool>();
        variables->AllVars["usr.media.uri"] = std::make_shared<Zuzi::QEL::MetaCore::VarObj>(
            list, /*toOwnerClient=*/true, /*toOtherClient=*/true, /*toDb=*/true);
        hall->ReceiveVarPool(variables, /*timeStamp=*/1);
    }
    /// Chooses a stream. Returns the URL that the hall then plays.
    std::string Choose(View view, Audio audio, Resolution resolution) {
        hall->SwitchStreamingUrl(view, audio, resolution);
        return hall->change.streamingUrl();
    }

    const engine::Ref<Conference::ReelcastPlayer> hall =
        SceneObject::Create("Hall")->AddComponent<Conference::ReelcastPlayer>();
};

TEST_F(HallTest, StreamIsChosenByViewSoundAndSize) {
    ReceiveStreams(R"({"Single":{"original":{"4096*2048":"file:///large.mp4","2048*1024":"file:///small.mp4"},
                                 "headset":{"2048*1024":"file:///headset.mp4"}},
                       "Conference":{"headset":{"1920*2160":"file:///conference.mp4"}}})");
    EXPECT_EQ(Choose(View::SINGLE, Audio::ORIGINAL, Resolution::HIGH360), "file:///large.mp4");
    EXPECT_EQ(Choose(View::SINGLE, Audio::ORIGINAL, Resolution::LOW360), "file:///small.mp4");
    EXPECT_EQ(Choose(View::SINGLE, Audio::HEADSET, Resolution::LOW360), "file:///headset.mp4");
    // The conference has one stream for all resolutions.
    EXPECT_EQ(Choose(View::CONFERNECE, Audio::HEADSET, Resolution::LOW360), "file:///conference.mp4");
}

TEST_F(HallTest, MissingStreamAndDamagedListChangeNothing) {
    ReceiveStreams("[1]");
    EXPECT_FALSE(hall->UrlsReady());

    ReceiveStreams(R"({"Single":{"original":{"2048*1024":"file:///small.mp4"},
                                 "headset":{"2048*1024":"file:///headset.mp4"}}})");
    EXPECT_EQ(Choose(View::SINGLE, Audio::ORIGINAL, Resolution::LOW360), "file:///small.mp4");
    EXPECT_EQ(Choose(View::SINGLE, Audio::ORIGINAL, Resolution::HIGH360), "file:///small.mp4");
    ReceiveStreams("damage");
    EXPECT_EQ(Choose(View::SINGLE, Audio::HEADSET, Resolution::LOW360), "file:///headset.mp4");
}

}  // namespace Telvo::VR::Vask::Global
