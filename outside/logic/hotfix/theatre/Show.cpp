#include "outside/logic/hotfix/theatre/Show.h"

#include <cmath>

#include "client/core/session/NetworkManager.h"
#include "client/framework/ServiceManager.h"
#include "client/media/IMediaPlayerManager.h"
#include "client/venue/effects/ProcessingManager.h"
#include "engine/audio/AudioSource.h"
#include "engine/render/Shapes.h"
#include "engine/scene/Answer.h"
#include "engine/scene/Scenes.h"

namespace Hotfix {

using engine::SceneObject;
using Telvo::APPFramework::ServiceManager;
using Telvo::Zuzi::QEL::MediaPlayer::Protocol::IMediaPlayerManager;
using Telvo::Zuzi::QEL::MetaCore::NetworkManager;

namespace {

constexpr auto Song = "films/Ostrel.mp4";
/// Seconds from one show to the next, and how long the song takes.
constexpr double Interval = 180, SongLasts = 30;
/// The vines are halfway up when the music begins; the lights stay on until the applause is over.
constexpr double Prelude = 2.5, Afterwards = 14;

}  // namespace

engine::Maybe<SceneObject> FindInScene(std::string_view name) {
    // What survives scenes has such names, too.
    const engine::Scene& scene = engine::Scenes::Get().Active();
    for (size_t i = 0; i < scene.RootCount(); ++i) {
        SceneObject& root = scene.Root(i);
        if (root.Name() == name) return &root;
        if (const auto found = root.Find(name)) return found;
    }
    return nullptr;
}

void Show::OnCreated() {
    if (const auto vines = FindInScene("Vines")) PlantVines(*vines);
    m_lights = FindInScene("ShowLights").Get();
    if (const auto screen = FindInScene("Screen")) {
        m_screen = screen->GetComponent<engine::MeshRenderer>();
        if (!m_screen) {
            m_screen = screen->AddComponent<engine::MeshRenderer>();
            m_screen->SetMesh(engine::shapes::Square());
            m_screen->SetCastsShadows(false);
        }
    }
    StartTask(FollowClock());
}

/// Scene data can't name the renderers of a model.
void Show::PlantVines(SceneObject& vines) {
    vines.SetActive(false);
    m_vines = vines.GetOrAddComponent<GrowVinesScript>();
    for (auto* mesh : vines.GetComponentsBelow<engine::MeshRenderer>(true))
        m_vines->growVinesMeshes.emplace_back(mesh);
    vines.SetActive(true);
}

void Show::OnDestroyed() { Light(false); }

engine::Task<> Show::FollowClock() {
    for (;;) {
        const double past =
            std::fmod(static_cast<double>(NetworkManager::Instance()->GetTimeStamp()) / 1000, Interval);
        if (past < SongLasts) Begin(past);
        co_await engine::Seconds(Interval - past);
    }
}

void Show::Begin(double past) {
    if (!m_running.Running()) m_running = StartTask(Run(past));
}

void Show::Light(bool on) {
    // Lamps glow then, and haze lies over the water.
    ProcessingManager::Instance().OpenProcessing = on;
    if (m_lights) m_lights->SetActive(on);
}

engine::Task<> Show::Run(double past) {
    Light(true);
    if (m_vines) m_vines->isStartGrow = !m_vines->isStartGrow;
    co_await engine::Seconds(Prelude);
    co_await Sing(past);
    onSongEnded.Raise();
    co_await engine::Seconds(Afterwards);
    Light(false);
    if (!m_vines || m_vines->growVinesMaterials.empty()) co_return;
    // Once they are up, a change lets them shrink.
    co_await engine::Until([this] { return m_vines->fullyGrown; });
    m_vines->isStartGrow = !m_vines->isStartGrow;
}

engine::Task<> Show::Sing(double past) {
    if (!m_screen) co_return;
    const engine::Asset<engine::Material> before = m_screen->SharedMaterial();
    const auto film = engine::Asset<engine::Material>::Make(engine::Shader::Find("Unlit"), "Film");
    film->SetColour("_Color", {0.03f, 0.04f, 0.08f, 1});
    m_screen->SetSharedMaterial(film);
    if (!m_player) {
        SceneObject& screen = m_screen->Owner();
        // Heard everywhere, and from there.
        const auto sound = screen.GetOrAddComponent<engine::AudioSource>();
        sound->nearDistance = 25;
        sound->farDistance = 200;
        m_player = ServiceManager::Get<IMediaPlayerManager>()->CreateMediaPlayer(screen, "Cinevo");
        m_player->autoPlay = m_player->useOrbixAudio = true;
        m_player->targets = {&screen};
        m_player->OnVideoFirstFrameReady = {
            this, [this] { m_screen->OwnMaterial()->SetColour("_Color", engine::Colour::White()); }};
    }
    const engine::Answer<> over;
    m_player->OnEnd = {this, [over] { over(); }};
    m_player->OnVideoError = {this, [over](int32_t) { over(); }};
    m_player->LoadWithSeek(Song, static_cast<int64_t>(past * 1000));
    constexpr double Patience = 10;
    co_await over.Within(SongLasts + Patience);
    m_player->UnLoad();
    m_screen->SetSharedMaterial(before);
}

}  // namespace Hotfix
