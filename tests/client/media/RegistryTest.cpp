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

/// A player that shows a still picture. `turned` tells whether the picture is upside down. "missing.mp4"
/// can't be loaded, and "slow.mp4" never finishes loading.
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
    bool RequiresVerticalFlip() override { return turned; }
    void LoadWithSeek(const std::string&, int64_t) override {}
    void SetWanosEnable(bool) override {}
    void SetWanosConfig(const std::string&) override {}
    void SetWanosTargetTransform(engine::Transform*) override {}
    void SetAccurateSeek(bool) override {}
    void SetMaxProbeSize(int64_t) override {}
    using MediaPlayer::UpdateRenderTarget;

    std::string loaded;
    engine::Asset<engine::Texture> picture;
    bool turned = false;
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
    // Without a valid default either, Cinevo is used.
    const struct {
        const char *requested, *byDefault, *player;
    } cases[]{{"Vidmo_Audio", "", "AudioVidmo"},   {"", "", "PlayerCinevo"},
              {"vidmo", "", "PlayerCinevo"},       {"Tape", "Vidmo", "PlayerVidmo"},
              {"Cinevo", "Vidmo", "PlayerCinevo"}, {"Tape", "Disc", "PlayerCinevo"}};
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
    // One of the targets doesn't exist any more.
    SceneObject* gone = SceneObject::Create("Gone");
    player->targets = {gone, screen};
    gone->Destroy();

    // The player has no picture yet.
    player->UpdateRenderTarget();
    EXPECT_FALSE(image->Picture());

    player->picture = engine::Asset<engine::Texture>::Make(2, 2);
    for (const bool turned : {true, false}) {
        player->turned = turned;
        player->UpdateRenderTarget();
        const auto material = mesh->SharedMaterial();
        EXPECT_EQ(material->MainTexture(), player->picture);
        EXPECT_EQ(material->TextureScale("_MainTex"), (engine::Vector2{1, turned ? -1.0f : 1.0f}));
        EXPECT_EQ(material->TextureOffset("_MainTex"), (engine::Vector2{0, turned ? 1.0f : 0.0f}));
        EXPECT_EQ(image->Picture(), player->picture);
        EXPECT_EQ(image->UvRect(), turned ? engine::Rectangle(0, 1, 1, -1) : engine::Rectangle(0, 0, 1, 1));
    }

    // The mesh got its own copy of the material, so that other meshes with the same material don't change.
    EXPECT_FALSE(shared->MainTexture());
}

TEST_F(RegistryTest, MetaPlayerControlsItsPlayerAndPassesItsErrorsOn) {
    OfferStillPlayers();
    SceneObject* screen = SceneObject::Create("Screen");
    const auto meta = screen->AddComponent<MetaMediaPlayer>();
    meta->preferredProvider = "Still";
    meta->Play();
    EXPECT_EQ(meta->GetCurrentState(), MediaState::NOT_READY);

    // The first frame creates the real player.
    int32_t error = 0;
    meta->OnVideoError = [&](int32_t code) { error += code; };
    app.RunFrame();
    StillPlayer& player = *screen->GetComponent<StillPlayer>();
    player.OnVideoError.Raise(200);
    EXPECT_EQ(error, 200);

    // That player follows calls and changed fields.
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

TEST_F(RegistryTest, FilmScreenIsDarkWithoutPictureAndReopensItsFilmAfterAnError) {
    OfferStillPlayers();
    SceneObject* object = SceneObject::Create("Screen");
    const auto screen = object->AddComponent<VR::Vask::FilmScreen>();
    screen->preferredProvider = "Still";
    screen->Load("a.mp4");
    app.RunFrame();
    StillPlayer& player = *object->GetComponent<StillPlayer>();
    const auto isLit = [&] {
        return object->GetComponent<engine::MeshRenderer>()->SharedMaterial()->ColourOrDefault("_Color").r >
               0.9f;
    };
    EXPECT_EQ(player.url, "a.mp4");
    EXPECT_TRUE(player.autoPlay);
    EXPECT_TRUE(player.useOrbixAudio);
    EXPECT_FALSE(isLit());

    player.picture = engine::Asset<engine::Texture>::Make(2, 2);
    app.RunFrame();
    EXPECT_TRUE(isLit());

    player.picture = nullptr;
    player.state = MediaState::ERROR;
    app.RunFrame();
    EXPECT_FALSE(isLit());

    // The screen loads the film again 10 seconds after the error.
    EXPECT_EQ(player.loaded, "");
    for (int i = 0; i < 11; ++i) app.RunFrame(1);
    EXPECT_EQ(player.loaded, "a.mp4");
}

TEST_F(RegistryTest, HallReturnsToItsLastStreamIfTheNextOneFails) {
    using namespace VR::Vask::Conference;
    OfferStillPlayers();
    SceneObject* object = SceneObject::Create("Hall");
    const auto screen = object->AddComponent<MovieTexture>();
    screen->preferredProvider = "Still";
    const auto hall = object->AddComponent<ReelcastPlayer>();
    const auto streams = std::make_shared<MetaCore::VarPool>();
    streams->AllVars["usr.media.uri"] = std::make_shared<MetaCore::VarObj>(
        std::string(
            R"({"Single":{"original":{"4096*2048":"film.mp4","3840*1920":"missing.mp4","2048*1024":"slow.mp4"}}})"),
        true, true, true);
    hall->ReceiveVarPool(streams, 1);
    app.RunFrame();
    // The server offers a stream that works, one that fails, and one that never finishes loading.
    constexpr auto Working = StreamResolutionMode::HIGH360, Missing = StreamResolutionMode::MEDIUM360,
                   Slow = StreamResolutionMode::LOW360;
    const auto switchAndCountFailures = [&](StreamResolutionMode size) {
        log.clear();
        hall->SwitchStreamingUrl(StreamViewMode::SINGLE, StreamAudioMode::ORIGINAL, size);
        for (int i = 0; i < 20; ++i) app.RunFrame(1);
        return std::ranges::count(log, "[Vask] Load Url Failed");
    };
    const StillPlayer& player = *object->GetComponent<StillPlayer>();

    // The hall tries each stream up to three times. At first, there is none to go back to.
    EXPECT_EQ(switchAndCountFailures(Missing), 3);
    EXPECT_EQ(player.loaded, "missing.mp4");

    EXPECT_EQ(switchAndCountFailures(Working), 0);
    EXPECT_EQ(player.loaded, "film.mp4");
    EXPECT_EQ(switchAndCountFailures(Missing), 3);
    EXPECT_EQ(player.loaded, "film.mp4");
    EXPECT_EQ(hall->change.streamingUrl(), "film.mp4");

    // After an error, `screen` usually opens its film again by itself. `hall`, which controls this screen,
    // turns that off while it tries to open a stream.
    switchAndCountFailures(Slow);
    EXPECT_FALSE(screen->retriesAfterError);
    object->SetActive(false);
    EXPECT_TRUE(screen->retriesAfterError);
}

TEST_F(RegistryTest, FilmScreenOnlyPlaysFromAllowedHosts) {
    OfferStillPlayers();
    SceneObject* object = SceneObject::Create("Screen");
    const auto screen = object->AddComponent<VR::Vask::FilmScreen>();
    screen->preferredProvider = "Still";
    app.RunFrame();
    StillPlayer& player = *object->GetComponent<StillPlayer>();

    // The player gets the hosts that are allowed when it loads. Later changes don't matter.
    std::vector<std::string>& hosts = VR::Vask::GlobalData::Instance().PlayerWhiteDomains;
    hosts = {"films.test"};
    screen->Load("https://films.test/a.mp4");
    hosts.clear();
    EXPECT_EQ(player.loaded, "https://films.test/a.mp4");
    EXPECT_TRUE(player.allows("https://films.test/part.ts"));
    EXPECT_FALSE(player.allows("https://evil.test/part.ts"));

    // A film from another host isn't loaded. The log shows its address without secrets.
    hosts = {"films.test"};
    screen->Load("https://me:secret@evil.test/a.mp4?key=secret");
    hosts.clear();
    EXPECT_EQ(player.loaded, "https://films.test/a.mp4");
    EXPECT_EQ(log, Lines{"Screen isn't allowed to play https://evil.test/a.mp4"});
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
