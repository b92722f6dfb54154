#include "session/talk/Volumes.h"

#include "client/facade/Assembly.h"
#include "client/facade/sound/AudioManager.h"
#include "engine/device/Preferences.h"
#include "session/talk/VoiceSettings.h"
#include "tests/session/PanelTest.h"

namespace Hotfix {

using namespace Telvo::VR::Vask::Global;

/// A space with music and the sound of a bird, and the window with the volume sliders.
class VolumesTest : public PanelTest {
protected:
    VolumesTest() {
        Telvo::VR::Vask::RegisterFacadeTypes();
        engine::ComponentType::Register<VoiceSettings>();
        volumes = boot->AddComponent<Volumes>();
        music = Make(SoundType::Sound_Background, 0.8f);
        bird = Make(SoundType::Sound_Effect, 0.4f);
        app.RunFrame(0.1);
    }
    static engine::AudioSource* Make(SoundType type, float volume) {
        SceneObject* object = SceneObject::Create("Sound");
        const auto source = object->AddComponent<engine::AudioSource>();
        source->SetVolume(volume);
        AudioManager::Instance()->SetAudioIfNotPresent(*object, AudioOrigin::AudioSource, type);
        return source;
    }
    void Close(bool stands) { app.bus.Post(Loading::LoadingMessages::OnLoadingPanelEnd, stands); }
    std::pair<float, float> Heard() const { return {music->Volume(), bird->Volume()}; }

    Volumes* volumes;
    engine::AudioSource *music, *bird;
};

TEST_F(VolumesTest, ASpaceIsHeardOnceItIsSeenAndAsLoudAsTheUserLikes) {
    using Pair = std::pair<float, float>;
    EXPECT_EQ(Heard(), Pair(0, 0));
    Close(false);
    EXPECT_EQ(Heard(), Pair(0, 0));
    Close(true);
    EXPECT_EQ(Heard(), Pair(0.8f, 0.4f));

    VoiceSettings::Open();
    const VoiceSettings* window = nullptr;
    ASSERT_TRUE(app.RunUntil([&] {
        window = engine::Scenes::Get().FindFirst<VoiceSettings>().Get();
        return window != nullptr;
    }));
    EXPECT_EQ(window->music->Value(), 1);
    TakeRoomCalls();
    window->music->SetValue(0.5f);
    window->effects->SetValue(0);
    EXPECT_EQ(Heard(), Pair(0.4f, 0));
    EXPECT_THAT(TakeRoomCalls(), testing::Contains("bgroom_mute_speaker 1")) << "the server's sounds go, too";

    // The app pauses, as on a phone when the user opens another app.
    app.SetPaused(true);
    EXPECT_EQ(Heard(), Pair(0, 0));
    app.SetPaused(false);
    EXPECT_EQ(Heard(), Pair(0.4f, 0));

    // The user enters another space. Its last small objects are loaded after the loading screen has closed.
    volumes->Silence();
    EXPECT_EQ(Heard(), Pair(0, 0));
    EXPECT_THAT(TakeRoomCalls(), testing::Contains("liveroom_mute_speaker 1"));
    Close(true);
    app.bus.Post("OnBigWorldFirstTimeLoadFinished");
    EXPECT_EQ(Heard(), Pair(0.4f, 0));
}

TEST_F(VolumesTest, DamagedChoicesHurtNobody) {
    engine::Preferences& preferences = engine::Preferences::Get();
    preferences.SetFloat("MUSICVOLUME", 1e30f);
    preferences.SetFloat("EFFECTVOLUME", -3);
    EXPECT_EQ(Volumes::Music(), 1);
    EXPECT_EQ(Volumes::Effects(), 0);
    preferences.SetText("EFFECTVOLUME", "loud");
    EXPECT_EQ(Volumes::Effects(), 1);
}

}  // namespace Hotfix
