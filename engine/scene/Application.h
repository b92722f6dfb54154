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

/// What happens in one frame, in this order. Starts, fixed steps, tasks and so on are the application's own;
/// other parts of the engine add their work to the moment where it belongs.
enum class FrameMoment {
    Devices,    // once: "went down" is true for exactly one frame
    Physics,    // after each fixed step: contact events
    Input,      // before the frame callbacks: the event system
    Animation,  // after tweens
    Layout,     // after the after-frame callbacks: layout, then canvases
    Drawing,    // cameras, image hooks
    FrameEnd,   // after tasks that wait for the frame's end
    Count
};

/// The engine at work: one main thread, one frame after the other.
///
/// `main` builds one and runs it; a test builds its own, makes the clock manual and steps as many frames as
/// it wants. Only one exists at a time. Its end destroys every object with the callbacks that belong to it.
class Application {
public:
    Application();
    ~Application();

    static Application& Get();
    /// False before the start and after the end of the application.
    static bool Exists();

    Clock clock;
    MainThreadQueue& queue = MainThreadQueue::Get();
    MessageBus bus{clock};
    TaskScheduler tasks{clock};
    Tweens tweens{clock};

    /// Runs frames at the set rate until Quit().
    void Run();
    /// One frame. With a manual clock it takes `seconds`.
    void Step(double seconds = 1.0 / 60);
    /// Steps until `done` answers true; false when that took more than `frames`.
    bool StepUntil(const std::function<bool()>& done, int frames = 10000);
    /// The next frame follows at once, and this one may go without a picture. For ways of many steps, each of
    /// which takes a frame, while hardly anything moves that somebody watches. After a few seconds it no
    /// longer helps.
    void Hurry() { m_hurries = true; }
    bool Hurries() const { return m_hurries && !m_hurriesInVain; }

    /// Ends Run() after this frame. Quit handlers and OnQuit callbacks run once, inside the first call.
    void Quit();
    /// True from the start to the first Quit().
    bool Playing() const { return m_playing; }
    Event<> OnQuit;

    void SetFocus(bool focused);
    void SetPaused(bool paused);
    /// For what begins meanwhile: only those who were there have heard of it.
    bool Paused() const { return m_paused; }

    /// Adds work to each frame. Kept until the application ends.
    void AddStep(FrameMoment moment, std::function<void()> step);

    Scenes& GetScenes() { return *m_scenes; }
    Lifecycle& GetLifecycle() { return *m_lifecycle; }

private:
    void RunMoment(FrameMoment moment);
    void StepFixed();

    std::unique_ptr<Lifecycle> m_lifecycle;
    std::unique_ptr<Scenes> m_scenes;
    std::vector<std::function<void()>> m_steps[static_cast<size_t>(FrameMoment::Count)];
    double m_fixedTime = 0;
    bool m_playing = true, m_paused = false;
    bool m_hurries = false, m_hurriesInVain = false;
};

/// The time of the running application, and how long this frame takes of it, in seconds.
inline double Now() { return Application::Get().clock.Time(); }
inline float FrameTime() { return Application::Get().clock.FrameTime(); }

}  // namespace engine
