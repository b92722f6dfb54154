#include "engine/scene/Application.h"

#include <algorithm>
#include <stdexcept>
#include <thread>
#include <utility>

#include "engine/base/Log.h"
#include "engine/base/Settings.h"
#include "engine/scene/Lifecycle.h"

namespace engine {

namespace {

Application* g_application = nullptr;

constexpr double FixedStep = 0.02;
constexpr int MostFixedSteps = 8;

}  // namespace

Application::Application()
    : m_lifecycle(std::make_unique<Lifecycle>()), m_scenes(std::make_unique<Scenes>()) {
    if (g_application) throw std::logic_error("Only one application can exist at a time");
    g_application = this;
    queue.Open(clock);
}

Application::~Application() {
    Quit();
    m_scenes->DestroyAll();
    m_lifecycle->FreeDestroyed();
    g_application = nullptr;
}

Application& Application::Get() {
    if (!g_application) throw std::logic_error("There is no application");
    return *g_application;
}

bool Application::Exists() { return g_application != nullptr; }

void Application::AddStep(FrameMoment moment, std::function<void()> step) {
    m_steps[static_cast<size_t>(moment)].push_back(std::move(step));
}

void Application::RunMoment(FrameMoment moment) {
    for (const auto& step : m_steps[static_cast<size_t>(moment)]) Guarded("Frame", step);
}

void Application::StepFixed() {
    m_fixedTime = std::min(m_fixedTime + clock.FrameTime(), FixedStep * MostFixedSteps);
    for (; m_fixedTime >= FixedStep; m_fixedTime -= FixedStep) {
        m_lifecycle->RunFixedSteps();
        RunMoment(FrameMoment::Physics);
    }
}

/// The order that all parts of the client rely on; see ARCHITECTURE.md.
void Application::Step(double seconds) {
    if (clock.Manual()) clock.Step(seconds);
    clock.BeginFrame();
    RunMoment(FrameMoment::Devices);
    m_lifecycle->RunStarts();
    StepFixed();
    RunMoment(FrameMoment::Input);
    m_lifecycle->RunFrames();
    queue.Step();
    bus.Step();
    tasks.Step();
    tweens.Step();
    RunMoment(FrameMoment::Animation);
    m_lifecycle->RunAfterFrames();
    RunMoment(FrameMoment::Layout);
    RunMoment(FrameMoment::Drawing);
    tasks.StepFrameEnd();
    RunMoment(FrameMoment::FrameEnd);
    m_lifecycle->FreeDestroyed();
}

void Application::Run() {
    using Steady = std::chrono::steady_clock;
    // Whoever hurries for longer than this waits for others. Some calm frames in between don't change that.
    constexpr std::chrono::seconds LongestHurry(3), Calm(1);
    constexpr std::chrono::milliseconds Breath(1);
    Steady::time_point next = Steady::now(), hurried, since;
    while (m_playing) {
        Step();
        const auto frame = std::chrono::duration<double>(1.0 / std::max(Settings::Get().fps, 1));
        const Steady::time_point now = Steady::now();
        // A late frame delays the ones after it instead of making them hurry.
        next = std::max(next + std::chrono::duration_cast<Steady::duration>(frame), now);
        if (Hurries()) next = now + Breath;
        if (std::exchange(m_hurries, false)) {
            if (now - hurried > Calm) since = now;
            hurried = now;
        }
        m_hurriesInVain = hurried - since > LongestHurry;
        std::this_thread::sleep_until(next);
    }
}

bool Application::StepUntil(const std::function<bool()>& done, int frames) {
    for (int i = 0; i < frames && !done(); ++i) {
        // Frames alone don't help who waits for another thread.
        if (i > 100) std::this_thread::sleep_for(std::chrono::microseconds(200));
        Step();
    }
    return done();
}

void Application::Quit() {
    if (!m_playing) return;
    OnQuit.Raise();
    for (Component* component : m_scenes->FindAll<Component>()) {
        Guarded("OnQuit", [&] { component->OnQuit(); });
    }
    m_playing = false;
    queue.Close();
}

void Application::SetFocus(bool focused) {
    for (const Ref<Component> component : m_scenes->FindAll<Component>()) {
        if (component) Guarded("OnFocus", [&] { component->OnFocus(focused); });
    }
}

void Application::SetPaused(bool paused) {
    m_paused = paused;
    for (const Ref<Component> component : m_scenes->FindAll<Component>()) {
        if (component) Guarded("OnPause", [&] { component->OnPause(paused); });
    }
}

}  // namespace engine
