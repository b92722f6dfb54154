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
constexpr int MaxFixedSteps = 8;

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
    for (const auto& step : m_steps[static_cast<size_t>(moment)]) CatchAndLog("Frame", step);
}

void Application::RunFixedSteps() {
    m_fixedTime = std::min(m_fixedTime + clock.FrameTime(), FixedStep * MaxFixedSteps);
    for (; m_fixedTime >= FixedStep; m_fixedTime -= FixedStep) {
        m_lifecycle->RunFixedSteps();
        RunMoment(FrameMoment::Physics);
    }
}

/// Runs one frame. All of the client relies on the order of these calls; ARCHITECTURE.md explains it.
void Application::RunFrame(double seconds) {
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
    // Ignore BoostFrameRate() when it has been called for longer than `LongestBoost`: the caller is probably
    // waiting for something that more frames don't speed up. After a time of `Calm` without calls, it works
    // again.
    constexpr std::chrono::seconds LongestBoost(3), Calm(1);
    constexpr std::chrono::milliseconds ShortestPause(1);
    Steady::time_point next = Steady::now(), boosted, since;
    while (m_playing) {
        RunFrame();
        const auto frame = std::chrono::duration<double>(1.0 / std::max(Settings::Get().fps, 1));
        const Steady::time_point now = Steady::now();
        // After a late frame, delay the next frames as well, instead of shortening them to catch up.
        next = std::max(next + std::chrono::duration_cast<Steady::duration>(frame), now);
        if (IsFrameRateBoosted()) next = now + ShortestPause;
        if (std::exchange(m_isBoosted, false)) {
            if (now - boosted > Calm) since = now;
            boosted = now;
        }
        m_boostExpired = boosted - since > LongestBoost;
        std::this_thread::sleep_until(next);
    }
}

bool Application::RunUntil(const std::function<bool()>& done, int frames) {
    for (int i = 0; i < frames && !done(); ++i) {
        // `done` may be waiting for another thread, so give that thread some time after 100 frames.
        if (i > 100) std::this_thread::sleep_for(std::chrono::microseconds(200));
        RunFrame();
    }
    return done();
}

void Application::Quit() {
    if (!m_playing) return;
    OnQuit.Raise();
    for (const Ref<Component> component : m_scenes->FindAll<Component>()) {
        if (component) CatchAndLog("OnQuit", [&] { component->OnQuit(); });
    }
    m_playing = false;
    queue.Close();
}

void Application::SetFocus(bool focused) {
    for (const Ref<Component> component : m_scenes->FindAll<Component>()) {
        if (component) CatchAndLog("OnFocus", [&] { component->OnFocus(focused); });
    }
}

void Application::SetPaused(bool paused) {
    m_paused = paused;
    for (const Ref<Component> component : m_scenes->FindAll<Component>()) {
        if (component) CatchAndLog("OnPause", [&] { component->OnPause(paused); });
    }
}

}  // namespace engine
