#include "session/theatre/Show.h"

#include <algorithm>
#include <utility>

#include "client/effects/ProcessingManager.h"
#include "engine/scene/Application.h"
#include "session/common/FindInScene.h"

namespace Hotfix::Custom {

using engine::SceneObject;

namespace {

/// Seconds: the vines are halfway up when the music begins, and the lights stay on until the applause is
/// over. The world leaves enough time for all of it between two shows.
constexpr double Prelude = 2.5, SongLasts = 30, Afterwards = 14;

}  // namespace

void Show::OnCreated() {
    if (const auto vines = FindInScene("Vines")) PlantVines(*vines);
    m_lights = FindInScene("ShowLights").Get();
    if (const auto screen = FindInScene("Screen")) m_screen = screen->GetOrAddComponent<Screen>();
    HearWishes();
}

/// Also while the screen itself is switched off.
void Show::HearWishes() {
    using Record = std::shared_ptr<ScreenWish>;
    engine::MessageBus& bus = engine::MessageBus::Get();
    bus.Subscribe(ScreenWish::Chosen,
                  {this,
                   [this](const Record& wish) {
                       if (m_screen) m_screen->Choose(*wish);
                   }},
                  true);
    bus.Subscribe(ScreenWish::Asked,
                  {this,
                   [this](const Record& wish) {
                       if (m_screen) *wish = m_screen->Chosen();
                   }},
                  true);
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

void Show::Begin(double past) {
    if (past >= Prelude + SongLasts) return;
    m_running.Stop();
    m_running = StartTask(Run(past));
}

void Show::Light(bool on) {
    // Lamps glow then, and haze lies over the water.
    ProcessingManager::Instance().OpenProcessing = on;
    if (m_lights) m_lights->SetActive(on);
}

engine::Task<> Show::Run(double past) {
    const engine::Clock& clock = engine::Application::Get().clock;
    const double songBegins = clock.RealTime() - past + Prelude;
    Light(true);
    m_growing.Stop();
    m_growing = StartTask(Grow(true));
    co_await engine::Seconds(std::max(0.0, Prelude - past));
    const double missed = std::max(0.0, clock.RealTime() - songBegins);
    if (m_screen) m_screen->Play(missed);
    // The film goes on at this pace, also where frames take long.
    co_await engine::Until([&] { return clock.RealTime() >= songBegins + SongLasts; });
    if (m_screen) m_screen->Stop();
    onSongEnded.Raise();
    co_await engine::Seconds(Afterwards);
    Light(false);
    m_growing.Stop();
    m_growing = StartTask(Grow(false));
}

/// Each change lets the vines grow or shrink, whichever is due: one in between would turn them for good.
engine::Task<> Show::Grow(bool up) {
    if (!m_vines || m_vines->growVinesMaterials.empty()) co_return;
    co_await engine::Until([this] { return m_vines->fullyGrown == m_up; });
    if (std::exchange(m_up, up) != up) m_vines->isStartGrow = !m_vines->isStartGrow;
}

}  // namespace Hotfix::Custom
