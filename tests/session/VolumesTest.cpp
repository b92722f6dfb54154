#include "session/talk/Volumes.h"

#include "client/facade/Assembly.h"
#include "client/facade/sound/AudioManager.h"
#include "engine/device/Preferences.h"
#include "session/talk/VoiceSettings.h"
#include "tests/session/PanelTest.h"

namespace Hotfix {

using namespace Telvo::VR::Vask::Global;

/// Volumes of music and effects.
using VolumePair = std::pair<float, float>;

/// A space with music at a volume of 0.8, and with the sound of a bird at 0.4. Before each test, a loading
/// screen covers the space.
class VolumesTest : public PanelTest {
protected:
    VolumesTest() {
        Telvo::VR::Vask::RegisterFacadeTypes();
        engine::ComponentType::Register<VoiceSettings>();
        volumes = boot->AddComponent<Volumes>();
        music = AddSound(SoundType::Sound_Background, 0.8f);
        bird = AddSound(SoundType::Sound_Effect, 0.4f);
        app.RunFrame(0.1);
    }
    static engine::AudioSource* AddSound(SoundType type, float volume) {
        SceneObject* object = SceneObject::Create("Sound");
        const auto source = object->AddComponent<engine::AudioSource>();
        source->SetVolume(volume);
        AudioManager::Instance()->SetAudioIfNotPresent(*object, AudioOrigin::AudioSource, type);
        return source;
    }

    VolumePair HeardVolumes() const { return {music->Volume(), bird->Volume()}; }

    Volumes* volumes;
    engine::AudioSource *music, *bird;
};

TEST_F(VolumesTest, SpaceIsSilentUntilUserHasEntered) {
    EXPECT_EQ(HeardVolumes(), VolumePair(0, 0));
    // The loading screen also closes if the user couldn't enter.
    app.bus.Post(Loading::LoadingMessages::OnLoadingPanelEnd, /*hasEntered=*/false);
    EXPECT_EQ(HeardVolumes(), VolumePair(0, 0));
    CloseLoadingScreen();
    EXPECT_EQ(HeardVolumes(), VolumePair(0.8f, 0.4f));
}

TEST_F(VolumesTest, ChosenVolumesApplyAtOnceAfterPauseAndInNextSpace) {
    CloseLoadingScreen();
    VoiceSettings::Open();
    const VoiceSettings* window = nullptr;
    ASSERT_TRUE(app.RunUntil([&] {
        window = engine::Scenes::Get().FindFirst<VoiceSettings>().Get();
        return window != nullptr;
    }));
    EXPECT_EQ(window->music->Value(), 1);

    // The user halves the music, and switches the effects off. That also mutes the space's background sounds,
    // which come from the server.
    TakeRoomCalls();
    window->music->SetValue(0.5f);
    window->effects->SetValue(0);
    const VolumePair halfMusic(0.4f, 0), silence(0, 0);
    EXPECT_EQ(HeardVolumes(), halfMusic);
    EXPECT_THAT(TakeRoomCalls(), testing::Contains("bgroom_mute_speaker 1"));

    app.SetPaused(true);
    EXPECT_EQ(HeardVolumes(), silence);
    app.SetPaused(false);
    EXPECT_EQ(HeardVolumes(), halfMusic);

    // The user leaves for another space.
    TakeRoomCalls();
    volumes->Silence();
    EXPECT_EQ(HeardVolumes(), silence);
    EXPECT_THAT(TakeRoomCalls(), testing::Contains("liveroom_mute_speaker 1"));
    CloseLoadingScreen();
    // The space's last small objects are loaded after that.
    app.bus.Post("OnBigWorldFirstTimeLoadFinished");
    EXPECT_EQ(HeardVolumes(), halfMusic);
}

TEST_F(VolumesTest, InvalidSavedVolumesAreCorrected) {
    engine::Preferences& preferences = engine::Preferences::Get();
    preferences.SetFloat("MUSICVOLUME", 1e30f);
    EXPECT_EQ(Volumes::Music(), 1);
    preferences.SetFloat("EFFECTVOLUME", -3);
    EXPECT_EQ(Volumes::Effects(), 0);

    preferences.SetText("EFFECTVOLUME", "loud");
    constexpr float Default = 1;
    EXPECT_EQ(Volumes::Effects(), Default);
}

}  // namespace Hotfix
