#pragma once

#include <functional>
#include <memory>
#include <mutex>
#include <vector>

namespace engine {

class Clock;

/// The only way from other threads to the main one. It outlives the application, as they may.
class MainThreadQueue {
public:
    static MainThreadQueue& Get();

    /// Runs in the next frame, in queueing order; with a delay in the first frame at or after frame time plus
    /// delay. Dropped quietly before the start of the application and after it has quit. From any thread.
    void Queue(std::function<void()> action, double delay = 0);

    /// Delays go by that clock, until the queue is closed.
    void Open(const Clock& clock);
    /// Once a frame. What an action queues runs a frame later; an action's error is logged, the others still
    /// run.
    void Step();
    /// Drops what waits and all that comes later.
    void Close();

private:
    struct Delayed {
        double due;
        std::function<void()> action;
    };

    std::mutex m_mutex;
    /// None while it's closed.
    const Clock* m_clock = nullptr;
    std::vector<std::function<void()>> m_actions, m_current;
    std::vector<Delayed> m_delayed;
};

/// Lets go of a thing in one of the next frames, or at once when there are none. From any thread.
void EndOnMainThread(std::shared_ptr<void> thing);

}  // namespace engine
