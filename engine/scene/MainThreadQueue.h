#pragma once

#include <functional>
#include <memory>
#include <mutex>
#include <vector>

namespace engine {

class Clock;

/// A queue of actions for the main thread. Other threads can run code there only through this queue. It is
/// never destroyed, since these threads may outlive the application.
class MainThreadQueue {
public:
    static MainThreadQueue& Get();

    /// Runs `action` on the main thread, in the next Update() and in the order of the calls. With a delay,
    /// runs it in the first Update() at least `delay` seconds of game time later. Drops the action silently
    /// before the application starts and after it has quit. Callable from any thread.
    void Queue(std::function<void()> action, double delay = 0);

    /// Makes the queue accept actions. `clock` measures their delays and must exist until Close().
    void Open(const Clock& clock);
    /// Runs the actions that are due. Called once a frame. Actions that are queued without a delay during
    /// this call run a frame later. If an action throws, the error is logged and the others still run.
    void Update();
    /// Drops all waiting actions, and all that are queued later.
    void Close();

private:
    struct Delayed {
        double due;
        std::function<void()> action;
    };

    void RunCurrentActions();

    std::mutex m_mutex;
    /// The clock that measures the delays; null while the queue is closed.
    const Clock* m_clock = nullptr;
    /// Actions without a delay, for the next Update().
    std::vector<std::function<void()>> m_actions;
    /// The actions that Update() is running. Only the main thread uses this list, so they run without the
    /// mutex.
    std::vector<std::function<void()>> m_current;
    std::vector<Delayed> m_delayed;
};

/// Releases `thing` on the main thread in one of the next frames. If the application isn't running, releases
/// it at once on the calling thread. Callable from any thread.
void ReleaseOnMainThread(std::shared_ptr<void> thing);

}  // namespace engine
