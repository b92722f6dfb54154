#include <mutex>

#include "client/facade/GlobalData.h"
#include "client/facade/media/ReelcastPlayer.h"
#include "client/media/Assembly.h"
#include "client/media/MediaPlayerManager.h"
#include "client/media/MetaMediaPlayer.h"
#include "engine/device/Folders.h"
#include "engine/render/Renderer.h"
#include "engine/ui/widgets/Image.h"
#include "tests/engine/scene/Recorder.h"

namespace Telvo::Zuzi::QEL::MediaPlayer {
namespace {

using engine::SceneObject;
using engine::test::Lines;
using PlayerType = Protocol::IMediaPlayerManager::PlayerType;

using RegistryTest = engine::test::SceneTest;

/// A player that shows a still picture. "missing.mp4" can't be loaded, and "slow.mp4" never finishes loading.
class StillPlayer : public MediaPlayer {
public:
    void Load(const std::string& address) override {
        loaded = url = address;
        state = address == "missing.mp4" ? MediaState::ERROR
                : address == "slow.mp4"  ? MediaState::NOT_READY
                                         : MediaState::READY;
    }
    void Play() override {}
    void Stop() override {}
    void Pause() override {}
    void UnLoad() override {}
    void SeekTo(int32_t) override {}
    void SetVolume(float) override {}
    int32_t GetVideoWidth() override { return 2; }
    int32_t GetVideoHeight() override { return 2; }
    int32_t GetDuration() override { return 0; }
    int32_t GetCurrentPosition() override { return 0; }
    MediaState GetCurrentState() override { return state; }
    engine::Asset<engine::Texture> GetVideoTexture() override { return picture; }
    bool RequiresVerticalFlip() override { return isUpsideDown; }
    void LoadWithSeek(const std::string&, int64_t) override {}
    void SetWanosEnable(bool) override {}
    void SetWanosConfig(const std::string&) override {}
    void SetWanosTargetTransform(engine::Transform*) override {}
    void SetAccurateSeek(bool) override {}
    void SetMaxProbeSize(int64_t) override {}
    using MediaPlayer::UpdateRenderTarget;

    std::string loaded;
    engine::Asset<engine::Texture> picture;
    bool isUpsideDown = false;
    MediaState state = MediaState::READY;
};

struct StillProvider : Protocol::IMediaPlayerProvider {
    static Protocol::MediaPlayerProviderAttribute Provider() { return {"Still"}; }
    engine::Maybe<MediaPlayer> CreateMediaPlayer(SceneObject& go) override {
        return go.AddComponent<StillPlayer>();
    }
};
struct BrokenProvider : StillProvider {
    BrokenProvider() { throw std::runtime_error("on purpose"); }
    static Protocol::MediaPlayerProviderAttribute Provider() { return {"Broken"}; }
};

/// Returns the name of the player's class, without its namespace.
std::string ClassOf(engine::Maybe<MediaPlayer> player) {
    const std::string name = player->Type().Name();
    return name.substr(name.rfind('.') + 1);
}

/// Registers the provider "Still", so that screens can get a StillPlayer.
void OfferStillPlayers() {
    static std::once_flag once;
    std::call_once(once, [] {
        MediaPlayerManager::AddAssembly(ProviderAssembly::Of<StillProvider>("Test"));
        APPFramework::ServiceManager::RegisterServiceByAssembly(MediaServices());
    });
}

TEST_F(RegistryTest, UnknownProviderIsReplacedByTheDefault) {
    RegisterMediaTypes();
    // The requested provider is used if it exists, otherwise the default one, and if that doesn't exist
    // either, Cinevo.
    const struct {
        const char *requested, *byDefault, *player;
    } cases[]{{"Vidmo_Audio", "", "AudioVidmo"}, {"Cinevo", "Vidmo", "PlayerCinevo"},
              {"Tape", "Vidmo", "PlayerVidmo"},  {"Tape", "Disc", "PlayerCinevo"},
              {"", "", "PlayerCinevo"},          {"vidmo", "", "PlayerCinevo"}};  // names are case-sensitive
    for (const auto& c : cases) {
        MediaPlayerManager manager;
        manager.SetDefaultProvider(c.byDefault);
        EXPECT_EQ(ClassOf(manager.CreateMediaPlayer(*CreateInactive("Screen"), c.requested)), c.player)
            << c.requested << " by default " << c.byDefault;
    }
}

TEST_F(RegistryTest, PlayerTypeSelectsTheProvider) {
    RegisterMediaTypes();
    const std::pair<PlayerType, const char*> cases[] = {{PlayerType::PLAYER_CINEVO, "PlayerCinevo"},
                                                        {PlayerType::PLAYER_X, "PlayerVidmo"},
                                                        {PlayerType::PLAYER_X_AUDIO, "AudioVidmo"},
                                                        // Unknown types give the default.
                                                        {static_cast<PlayerType>(-1), "PlayerCinevo"},
                                                        {static_cast<PlayerType>(3), "PlayerCinevo"}};
    MediaPlayerManager manager;
    for (const auto& [type, player] : cases)
        EXPECT_EQ(ClassOf(manager.CreateMediaPlayer(*CreateInactive("Screen"), type)), player);
}

TEST_F(RegistryTest, ProviderThatThrowsIsLoggedAndReplacedByAnother) {
    const MediaPlayerManager::Classes classes{{"Broken", ProviderClass::Of<BrokenProvider>()},
                                              {"Still", ProviderClass::Of<StillProvider>()}};
    MediaPlayerManager manager(classes);
    EXPECT_TRUE(manager.CreateMediaPlayer(*CreateInactive("Screen"), "Broken")->GetComponent<StillPlayer>());
    EXPECT_EQ(log.size(), 1u);
}

TEST_F(RegistryTest, NoPlayerIsCreatedWithoutProviders) {
    const MediaPlayerManager::Classes none;
    MediaPlayerManager manager(none);
    EXPECT_FALSE(manager.CreateMediaPlayer(*CreateInactive("Screen"), "Still"));
}

TEST_F(RegistryTest, PictureAppearsUprightOnMeshesAndImages) {
    SceneObject* screen = SceneObject::Create("Screen", nullptr, true);
    const auto mesh = screen->AddComponent<engine::MeshRenderer>();
    const auto shared = engine::Asset<engine::Material>::Make(engine::Shader::Find("Unlit"));
    mesh->SetSharedMaterial(shared);
    const auto image = screen->AddComponent<engine::ui::RawImage>();
    const auto player = screen->AddComponent<StillPlayer>();
    SceneObject* destroyed = SceneObject::Create("Destroyed");
    player->targets = {destroyed, screen};
    destroyed->Destroy();
    player->UpdateRenderTarget();
    EXPECT_FALSE(image->Picture());  // there is none yet

    // A picture that is upside down is turned by a height of -1.
    const struct {
        bool isUpsideDown;
        engine::Vector2 scale, offset;
        engine::Rectangle part;
    } cases[]{{true, {1, -1}, {0, 1}, {0, 1, 1, -1}}, {false, {1, 1}, {0, 0}, {0, 0, 1, 1}}};
    player->picture = engine::Asset<engine::Texture>::Make(2, 2);
    for (const auto& c : cases) {
        player->isUpsideDown = c.isUpsideDown;
        player->UpdateRenderTarget();
        const auto material = mesh->SharedMaterial();
        EXPECT_EQ(material->MainTexture(), player->picture);
        EXPECT_EQ(material->TextureScale("_MainTex"), c.scale);
        EXPECT_EQ(material->TextureOffset("_MainTex"), c.offset);
        EXPECT_EQ(image->Picture(), player->picture);
        EXPECT_EQ(image->UvRect(), c.part);
    }

    // Other meshes with the same material don't show the picture.
    EXPECT_FALSE(shared->MainTexture());
}

TEST_F(RegistryTest, MetaPlayerControlsItsPlayerAndPassesItsErrorsOn) {
    OfferStillPlayers();
    SceneObject* screen = SceneObject::Create("Screen");
    const auto meta = screen->AddComponent<MetaMediaPlayer>();
    meta->preferredProvider = "Still";
    std::vector<int32_t> errors;
    meta->OnVideoError = [&](int32_t code) { errors.push_back(code); };

    // Before the first frame, which creates the player, calls do nothing.
    meta->Play();
    EXPECT_EQ(meta->GetCurrentState(), MediaState::NOT_READY);
    app.RunFrame();
    StillPlayer& player = *screen->GetComponent<StillPlayer>();
    player.OnVideoError.Raise(200);
    EXPECT_THAT(errors, testing::ElementsAre(200));

    // The player follows calls and changed fields.
    meta->Load("a.mp4");
    EXPECT_EQ(player.loaded, "a.mp4");
    meta->url = "b.mp4";
    meta->loop = true;
    app.RunFrame();
    EXPECT_EQ(player.url, "b.mp4");
    EXPECT_TRUE(player.loop);

    meta->SetEnabled(false);
    EXPECT_FALSE(player.Enabled());
    meta->Remove();
    EXPECT_FALSE(screen->GetComponent<StillPlayer>());
}

/// Fixture with a FilmScreen for the film "a.mp4", and with the player that the screen has created.
class FilmScreenTest : public engine::test::SceneTest {
protected:
    FilmScreenTest() {
        OfferStillPlayers();
        screen->preferredProvider = "Still";
        screen->Load("a.mp4");
        app.RunFrame();
        player = screen->GetComponent<StillPlayer>();
    }

    const engine::Ref<VR::Vask::FilmScreen> screen =
        SceneObject::Create("Screen")->AddComponent<VR::Vask::FilmScreen>();
    engine::Ref<StillPlayer> player;
};

TEST_F(FilmScreenTest, ScreenIsDarkWithoutPictureAndReopensItsFilmAfterAnError) {
    EXPECT_EQ(player->url, "a.mp4");
    EXPECT_TRUE(player->autoPlay);
    EXPECT_TRUE(player->useOrbixAudio);

    const auto isLit = [&] {
        const auto material = screen->GetComponent<engine::MeshRenderer>()->SharedMaterial();
        return material->ColourOrDefault("_Color").r > 0.9f;
    };
    EXPECT_FALSE(isLit());
    player->picture = engine::Asset<engine::Texture>::Make(2, 2);
    app.RunFrame();
    EXPECT_TRUE(isLit());
    player->picture = nullptr;
    player->state = MediaState::ERROR;
    app.RunFrame();
    EXPECT_FALSE(isLit());

    // The screen loads the film again 10 seconds after the error.
    for (int second = 0; second < 9; ++second) app.RunFrame(1);
    EXPECT_EQ(player->loaded, "");
    for (int second = 9; second < 12; ++second) app.RunFrame(1);
    EXPECT_EQ(player->loaded, "a.mp4");
}

TEST_F(FilmScreenTest, ScreenOnlyPlaysFromAllowedHosts) {
    // The player keeps the hosts that are allowed when it loads the film.
    std::vector<std::string>& allowedHosts = VR::Vask::GlobalData::Instance().PlayerWhiteDomains;
    allowedHosts = {"films.test"};
    screen->Load("https://films.test/a.mp4");
    allowedHosts.clear();  // an empty list allows all hosts
    EXPECT_EQ(player->loaded, "https://films.test/a.mp4");
    EXPECT_TRUE(player->allows("https://films.test/part.ts"));
    EXPECT_FALSE(player->allows("https://evil.test/part.ts"));

    // A film from another host isn't loaded. The log shows its address without secrets.
    allowedHosts = {"films.test"};
    screen->Load("https://me:secret@evil.test/a.mp4?key=secret");
    allowedHosts.clear();
    EXPECT_EQ(player->loaded, "https://films.test/a.mp4");
    EXPECT_EQ(log, Lines{"Screen isn't allowed to play https://evil.test/a.mp4"});
}

/// Fixture with the screen of a hall, which can show three streams. They differ in resolution.
class HallScreenTest : public engine::test::SceneTest {
protected:
    using Resolution = VR::Vask::Conference::StreamResolutionMode;
    static constexpr Resolution Working = Resolution::HIGH360, Missing = Resolution::MEDIUM360,
                                Slow = Resolution::LOW360;

    HallScreenTest() {
        OfferStillPlayers();
        screen->preferredProvider = "Still";
        // The server sends the addresses of the streams in this variable.
        const auto addresses = std::make_shared<MetaCore::VarObj>();
        addresses->Var = std::string(R"({"Single": {"original": {
            "4096*2048": "working.mp4", "3840*1920": "missing.mp4", "2048*1024": "slow.mp4"}}})");
        const auto variables = std::make_shared<MetaCore::VarPool>();
        variables->AllVars["usr.media.uri"] = addresses;
        hall->ReceiveVarPool(variables, /*timeStamp=*/0);
        app.RunFrame();
    }
    /// Switches to a stream, and waits for 20 seconds. Returns how often loading a stream has failed.
    int64_t SwitchAndCountFailures(Resolution resolution) {
        using namespace VR::Vask::Conference;
        log.clear();
        hall->SwitchStreamingUrl(StreamViewMode::SINGLE, StreamAudioMode::ORIGINAL, resolution);
        for (int second = 0; second < 20; ++second) app.RunFrame(1);
        return std::ranges::count(log, "[Vask] Load Url Failed");
    }
    /// Returns the address that the screen's player has loaded last.
    std::string LoadedAddress() { return object->GetComponent<StillPlayer>()->loaded; }

    SceneObject* const object = SceneObject::Create("Hall");
    const engine::Ref<VR::Vask::Conference::MovieTexture> screen =
        object->AddComponent<VR::Vask::Conference::MovieTexture>();
    const engine::Ref<VR::Vask::Conference::ReelcastPlayer> hall =
        object->AddComponent<VR::Vask::Conference::ReelcastPlayer>();
};

TEST_F(HallScreenTest, HallReturnsToItsLastStreamIfTheNextOneFails) {
    // A missing stream is tried three times. At first, there is none to go back to.
    EXPECT_EQ(SwitchAndCountFailures(Missing), 3);
    EXPECT_EQ(LoadedAddress(), "missing.mp4");

    EXPECT_EQ(SwitchAndCountFailures(Working), 0);
    EXPECT_EQ(LoadedAddress(), "working.mp4");
    EXPECT_EQ(SwitchAndCountFailures(Missing), 3);
    EXPECT_EQ(LoadedAddress(), "working.mp4");
    EXPECT_EQ(hall->change.streamingUrl(), "working.mp4");

    // The screen doesn't open its film again by itself while the hall loads a stream.
    SwitchAndCountFailures(Slow);
    EXPECT_FALSE(screen->retriesAfterError);
    object->SetActive(false);  // stops the loading
    EXPECT_TRUE(screen->retriesAfterError);
}

TEST_F(RegistryTest, UrlsAreEqualIfTheyLeadToTheSameFile) {
    // A relative address leads to a shipped file.
    const std::string shipped = engine::folders::Content() + "/a.mp4";
    const struct {
        std::string url, other;
        bool same;
    } cases[]{{"a.mp4", shipped, true},
              {"file://" + shipped, shipped, true},
              {"http://h/a.mp4", "http://h/a.mp4", true},
              {"http://h/a.mp4", "h/a.mp4", false},
              {"b.mp4", shipped, false}};
    for (const auto& c : cases) EXPECT_EQ(MetaMediaPlayer::UrlEquals(c.url, c.other), c.same) << c.url;
}

}  // namespace
}  // namespace Telvo::Zuzi::QEL::MediaPlayer
