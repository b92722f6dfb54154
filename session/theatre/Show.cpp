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

/// Connects the screen to the panel with its settings, which sends the user's choice and asks for the current
/// settings. The screen can't do this itself: its object may be inactive until the first film.
void Show::ConnectSettings() {
    const auto onChosen = [this](const std::shared_ptr<ScreenSettings>& settings) {
        if (m_screen) m_screen->ApplySettings(*settings);
    };
    const auto onAsked = [this](const std::shared_ptr<ScreenSettings>& settings) {
        if (m_screen) *settings = m_screen->CurrentSettings();
    };
    engine::MessageBus& bus = engine::MessageBus::Get();
    bus.Subscribe(ScreenSettings::Chosen, {this, onChosen}, engine::Immediately);
    bus.Subscribe(ScreenSettings::Asked, {this, onAsked}, engine::Immediately);
}

/// Adds the script that makes the vines grow, and sets its renderers. Scene data can't do this, because it
/// can't refer to parts of a model.
void Show::InitVines(SceneObject& vines) {
    // Keep the object inactive until the script has its renderers: it reads them when it starts.
    vines.SetActive(false);
    m_vines = vines.GetOrAddComponent<GrowVinesScript>();
    for (auto* mesh : vines.GetComponentsBelow<engine::MeshRenderer>(/*withInactive=*/true))
        m_vines->growVinesMeshes.emplace_back(mesh);
    vines.SetActive(true);
}

void Show::OnDestroyed() { SetLights(false); }

void Show::Begin(double secondsAgo) {
    const bool isSongOver = secondsAgo >= PreludeSeconds + SongSeconds;
    if (isSongOver) return;
    m_showTask.Stop();
    m_showTask = StartTask(Run(secondsAgo));
}

/// Switches the lamps of the stage and the effects that belong to them.
void Show::SetLights(bool on) {
    // This switches bloom and fog, which make the lamps glow and add haze over the water.
    ProcessingManager::Instance().OpenProcessing = on;
    if (m_lights) m_lights->SetActive(on);
}

/// Runs a show that began `secondsAgo` seconds ago to its end: prelude, song and applause.
engine::Task<> Show::Run(double secondsAgo) {
    const engine::Clock& clock = engine::Application::Get().clock;
    const double songBegins = clock.RealTime() - secondsAgo + PreludeSeconds;

    SetLights(true);
    BeginMovingVines(/*up=*/true);
    co_await engine::Seconds(std::max(0.0, PreludeSeconds - secondsAgo));

    // Users who come later only see the rest of the song.
    const double missedSeconds = std::max(0.0, clock.RealTime() - songBegins);
    if (m_screen) m_screen->Play(missedSeconds);
    // Wait in real time, like the film: game time falls behind when frames take long.
    co_await engine::Until([&] { return clock.RealTime() >= songBegins + SongSeconds; });
    if (m_screen) m_screen->Stop();
    onSongEnded.Raise();

    co_await engine::Seconds(ApplauseSeconds);
    SetLights(false);
    BeginMovingVines(/*up=*/false);
}

void Show::BeginMovingVines(bool up) {
    // The previous movement may still be waiting for its turn.
    m_vinesTask.Stop();
    m_vinesTask = StartTask(MoveVines(up));
}

/// Makes the vines grow if `up` is true, else lets them shrink. Waits first until they have ended their last
/// movement: fully grown vines can only shrink, and all others only grow.
engine::Task<> Show::MoveVines(bool up) {
    if (!m_vines || m_vines->growVinesMaterials.empty()) co_return;
    co_await engine::Until([this] { return m_vines->fullyGrown == m_areVinesUp; });

    const bool changesDirection = up != m_areVinesUp;
    m_areVinesUp = up;
    // Each change of isStartGrow starts a movement, whether the new value is true or false.
    if (changesDirection) m_vines->isStartGrow = !m_vines->isStartGrow;
}

}  // namespace Hotfix::Custom
