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

/// Length of a fixed step, in seconds.
constexpr double FixedStep = 0.02;
/// Maximum number of fixed steps in one frame.
constexpr int MaxFixedSteps = 8;

/// Calls `call` for each component of all active objects. `name` is the callback's name in log lines.
template <typename Call>
void CallAllComponents(const Scenes& scenes, const char* name, Call&& call) {
    // If a callback destroys other components, their Refs are null.
    for (const Ref<Component> component : scenes.FindAll<Component>()) {
        if (component) CatchAndLog(name, [&] { call(*component); });
    }
}

}  // namespace

Application::Application()
    : m_lifecycle(std::make_unique<Lifecycle>()), m_scenes(std::make_unique<Scenes>()) {
    if (g_application) throw std::logic_error("Only one application can exist at a time");
    g_application = this;
    queue.Open(clock);  // from now on, other threads can queue actions for the main thread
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
    for (const auto& step : m_steps[static_cast<size_t>(moment)]) CatchAndLog("Frame", step);
}

void Application::RunFixedSteps() {
    // After a long frame, run only `MaxFixedSteps` steps and drop the rest of the time.
    m_fixedTime = std::min(m_fixedTime + clock.FrameTime(), FixedStep * MaxFixedSteps);
    for (; m_fixedTime >= FixedStep; m_fixedTime -= FixedStep) {
        m_lifecycle->RunFixedSteps();
        RunMoment(FrameMoment::Physics);
    }
}

void Application::RunFrame(double seconds) {
    // All of the client relies on the order of these calls; ARCHITECTURE.md explains it.
    if (clock.IsManual()) clock.AddTime(seconds);
    clock.BeginFrame();
    RunMoment(FrameMoment::Devices);
    m_lifecycle->RunStarts();
    RunFixedSteps();
    RunMoment(FrameMoment::Input);
    m_lifecycle->RunFrames();
    queue.Update();
    bus.Update();
    tasks.Update();
    tweens.Update();
    RunMoment(FrameMoment::Animation);
    m_lifecycle->RunAfterFrames();
    RunMoment(FrameMoment::Layout);
    RunMoment(FrameMoment::Drawing);
    tasks.ResumeFrameEndTasks();
    RunMoment(FrameMoment::FrameEnd);
    m_lifecycle->FreeDestroyed();
}

void Application::Run() {
    using Steady = std::chrono::steady_clock;
    // While something loads, BoostFrameRate() is called in every frame. All these calls are one boost, until
    // they pause for `PauseBetweenBoosts`. A boost has no effect after `MaxBoostTime`: the caller is probably
    // waiting for something that more frames don't speed up.
    constexpr std::chrono::seconds MaxBoostTime(3), PauseBetweenBoosts(1);
    constexpr std::chrono::milliseconds ShortestPause(1);
    Steady::time_point nextFrame = Steady::now();
    Steady::time_point boostStart, lastBoostCall;
    while (m_playing) {
        RunFrame();

        const auto frameLength = std::chrono::duration<double>(1.0 / std::max(Settings::Get().fps, 1));
        const Steady::time_point now = Steady::now();
        // After a late frame, delay the next frames as well, instead of shortening them to catch up.
        nextFrame = std::max(nextFrame + std::chrono::duration_cast<Steady::duration>(frameLength), now);
        if (IsFrameRateBoosted()) nextFrame = now + ShortestPause;

        if (m_boostRequested) {
            const bool isNewBoost = now - lastBoostCall > PauseBetweenBoosts;
            if (isNewBoost) boostStart = now;
            lastBoostCall = now;
        }
        m_boostExpired = lastBoostCall - boostStart > MaxBoostTime;
        m_boostRequested = false;

        std::this_thread::sleep_until(nextFrame);
    }
}

bool Application::RunUntil(const std::function<bool()>& done, int frames) {
    constexpr int FramesWithoutPause = 100;
    for (int i = 0; i < frames && !done(); ++i) {
        // `done` may be waiting for another thread, so give that thread some time.
        if (i > FramesWithoutPause) std::this_thread::sleep_for(std::chrono::microseconds(200));
        RunFrame();
    }
    return done();
}

void Application::Quit() {
    if (!m_playing) return;
    OnQuit.Raise();
    CallAllComponents(*m_scenes, "OnQuit", [](Component& component) { component.OnQuit(); });
    m_playing = false;
    queue.Close();
}

void Application::SetFocus(bool focused) {
    CallAllComponents(*m_scenes, "OnFocus", [=](Component& component) { component.OnFocus(focused); });
}

void Application::SetPaused(bool paused) {
    m_paused = paused;
    CallAllComponents(*m_scenes, "OnPause", [=](Component& component) { component.OnPause(paused); });
}

}  // namespace engine
