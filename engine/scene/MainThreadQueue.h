#pragma once

#include <functional>
#include <memory>
#include <mutex>
#include <vector>

namespace engine {

class Clock;

/// The only way from other threads to the main one.
class MainThreadQueue {
public:
    explicit MainThreadQueue(const Clock& clock) : m_clock(clock) {}

    static MainThreadQueue& Get();

    /// Runs in the next frame, in queueing order; with a delay in the first frame at or after frame time plus
    /// delay. Dropped quietly after the application has quit. From any thread.
    void Queue(std::function<void()> action, double delay = 0);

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

    const Clock& m_clock;
    std::mutex m_mutex;
    bool m_closed = false;
    std::vector<std::function<void()>> m_actions, m_current;
    std::vector<Delayed> m_delayed;
};

/// Lets go of a thing in one of the next frames, or at once when there are none. From any thread.
void EndOnMainThread(std::shared_ptr<void> thing);

}  // namespace engine
