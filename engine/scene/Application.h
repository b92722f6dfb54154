#pragma once

#include <functional>
#include <memory>
#include <vector>

#include "engine/base/Event.h"
#include "engine/scene/Clock.h"
#include "engine/scene/MainThreadQueue.h"
#include "engine/scene/MessageBus.h"
#include "engine/scene/Scenes.h"
#include "engine/scene/TaskScheduler.h"
#include "engine/scene/Tween.h"

namespace engine {

class Lifecycle;

/// Moments of a frame at which other parts of the engine can run their work; see Application::AddStep(). They
/// are in the order in which they occur. Application::RunFrame() itself runs callbacks, fixed steps, tasks
/// and tweens.
enum class FrameMoment {
    Devices,    // at the start: reads input devices, so that "went down" is true for exactly one frame
    Physics,    // after each fixed step: contact events
    Input,      // before the frame callbacks: the event system
    Animation,  // after tweens: animators
    Layout,     // after the after-frame callbacks: layout, then canvases
    Drawing,    // cameras and their ImageHooks
    FrameEnd,   // after the tasks that wait for the end of the frame
    Count
};

/// The running engine. Runs one frame after the other on the main thread.
///
/// `main` creates an application and calls Run(). A test creates its own, makes the clock manual and calls
/// RunFrame() for each frame. Only one application can exist at a time. Its destructor destroys all objects,
/// which runs their callbacks.
class Application {
public:
    Application();
    ~Application();

    static Application& Get();
    /// Returns false before the application is created and after it is destroyed.
    static bool Exists();

    Clock clock;
    MainThreadQueue& queue = MainThreadQueue::Get();
    MessageBus bus{clock};
    TaskScheduler tasks{clock};
    Tweens tweens{clock};

    /// Runs frames at the rate given in the settings, until Quit() is called.
    void Run();
    /// Runs one frame. On a manual clock, the frame takes `seconds`.
    void RunFrame(double seconds = 1.0 / 60);
    /// Runs frames until `done` returns true. Returns false if that takes more than `frames` frames.
    bool RunUntil(const std::function<bool()>& done, int frames = 10000);
    /// Makes the next frame start without a pause, and may skip drawing the current one. This speeds up work
    /// that needs many frames, such as loading, while little moves on the screen. Call it in every frame of
    /// that work. After a few seconds, the calls have no effect any more.
    void BoostFrameRate() { m_boostRequested = true; }
    bool IsFrameRateBoosted() const { return m_boostRequested && !m_boostExpired; }

    /// Ends Run() after the current frame. The first call runs the handlers of `OnQuit` and the components'
    /// OnQuit() callbacks before it returns. Later calls do nothing.
    void Quit();
    /// Returns true until the first Quit() has run its callbacks.
    bool IsRunning() const { return m_playing; }
    Event<> OnQuit;

    void SetFocus(bool focused);
    void SetPaused(bool paused);
    /// Returns whether the application is paused. Components that are created during a pause need this,
    /// because they haven't received OnPause().
    bool Paused() const { return m_paused; }

    /// Runs `step` at this moment of every frame, until the application is destroyed.
    void AddStep(FrameMoment moment, std::function<void()> step);

    Scenes& GetScenes() { return *m_scenes; }
    Lifecycle& GetLifecycle() { return *m_lifecycle; }

private:
    void RunMoment(FrameMoment moment);
    void RunFixedSteps();

    std::unique_ptr<Lifecycle> m_lifecycle;
    std::unique_ptr<Scenes> m_scenes;
    std::vector<std::function<void()>> m_steps[static_cast<size_t>(FrameMoment::Count)];
    /// Game time in seconds that the fixed steps haven't covered yet.
    double m_fixedTime = 0;
    bool m_playing = true, m_paused = false;
    /// Whether BoostFrameRate() was called since the last frame of Run().
    bool m_boostRequested = false;
    /// Whether BoostFrameRate() has no effect at the moment, because it was called for too long.
    bool m_boostExpired = false;
};

/// Now() returns the game time since the application's start, FrameTime() the game time that the last frame
/// took. Both are in seconds.
inline double Now() { return Application::Get().clock.Time(); }
inline float FrameTime() { return Application::Get().clock.FrameTime(); }

}  // namespace engine
