#include "session/theatre/Show.h"

#include <algorithm>

#include "client/effects/ProcessingManager.h"
#include "engine/scene/Application.h"
#include "session/common/FindInScene.h"

namespace Hotfix::Custom {

using engine::SceneObject;

namespace {

/// Durations of the parts of a show, in seconds: before the song, the song itself, and after it. The vines
/// are halfway up when the song begins, and the lights stay on until the applause is over. The server leaves
/// enough time for all of this between two shows.
constexpr double PreludeSeconds = 2.5, SongSeconds = 30, ApplauseSeconds = 14;

}  // namespace

void Show::OnCreated() {
    if (const auto vines = FindInScene("Vines")) InitVines(*vines);
    m_lights = FindInScene("ShowLights").Get();
    if (const auto screen = FindInScene("Screen")) m_screen = screen->GetOrAddComponent<Screen>();
    ConnectSettings();
}

/// Passes the user's settings on to the screen. The screen itself can't subscribe to them before its object
/// is active for the first time.
void Show::ConnectSettings() {
    const auto onChosen = [this](const std::shared_ptr<ScreenSettings>& settings) {
        if (m_screen) m_screen->ApplySettings(*settings);
    };
    const auto onAsked = [this](const std::shared_ptr<ScreenSettings>& settings) {
        if (m_screen) *settings = m_screen->CurrentSettings();
    };
    engine::MessageBus& bus = engine::MessageBus::Get();
    bus.Subscribe(ScreenSettings::Chosen, {this, onChosen}, /*immediate=*/true);
    bus.Subscribe(ScreenSettings::Asked, {this, onAsked}, /*immediate=*/true);
}

/// Adds the script that makes the vines grow, and sets its renderers. Scene data can't do this, because it
/// can't refer to parts of a model.
void Show::InitVines(SceneObject& vines) {
    // Keep the object inactive until the script has its renderers: it reads them when it starts.
    vines.SetActive(false);
    m_vines = vines.GetOrAddComponent<GrowVinesScript>();
    for (auto* mesh : vines.GetComponentsBelow<engine::MeshRenderer>(true))
        m_vines->growVinesMeshes.emplace_back(mesh);
    vines.SetActive(true);
}

void Show::OnDestroyed() { SetLights(false); }

void Show::Begin(double past) {
    const bool isSongOver = past >= PreludeSeconds + SongSeconds;
    if (isSongOver) return;
    m_running.Stop();
    m_running = StartTask(Run(past));
}

void Show::SetLights(bool on) {
    // This switches bloom and fog, which make the lamps glow and add haze over the water.
    ProcessingManager::Instance().OpenProcessing = on;
    if (m_lights) m_lights->SetActive(on);
}

engine::Task<> Show::Run(double past) {
    const engine::Clock& clock = engine::Application::Get().clock;
    const double songBegins = clock.RealTime() - past + PreludeSeconds;

    SetLights(true);
    m_growing.Stop();
    m_growing = StartTask(MoveVines(/*up=*/true));
    co_await engine::Seconds(std::max(0.0, PreludeSeconds - past));

    // Users who come later only see the rest of the song.
    const double missedSeconds = std::max(0.0, clock.RealTime() - songBegins);
    if (m_screen) m_screen->Play(missedSeconds);
    // Wait in real time, like the film: game time falls behind when frames take long.
    co_await engine::Until([&] { return clock.RealTime() >= songBegins + SongSeconds; });
    if (m_screen) m_screen->Stop();
    onSongEnded.Raise();

    co_await engine::Seconds(ApplauseSeconds);
    SetLights(false);
    m_growing.Stop();
    m_growing = StartTask(MoveVines(/*up=*/false));
}

/// Makes the vines grow or shrink. Each change of `isStartGrow` reverses the vines' last movement. Before
/// changing it, waits until that movement has ended: an earlier change would swap the two directions
/// permanently.
engine::Task<> Show::MoveVines(bool up) {
    if (!m_vines || m_vines->growVinesMaterials.empty()) co_return;
    co_await engine::Until([this] { return m_vines->fullyGrown == m_up; });

    const bool changesDirection = up != m_up;
    m_up = up;
    if (changesDirection) m_vines->isStartGrow = !m_vines->isStartGrow;
}

}  // namespace Hotfix::Custom
