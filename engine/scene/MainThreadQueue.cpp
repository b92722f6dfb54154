#include "engine/scene/MainThreadQueue.h"

#include "engine/base/Log.h"
#include "engine/scene/Clock.h"

namespace engine {

MainThreadQueue& MainThreadQueue::Get() {
    // Never destroyed, since other threads may outlive the application.
    static MainThreadQueue& queue = *new MainThreadQueue;
    return queue;
}

void MainThreadQueue::Queue(std::function<void()> action, double delay) {
    std::lock_guard lock(m_mutex);
    const bool isClosed = !m_clock;
    if (isClosed) return;
    if (delay == 0)
        m_actions.push_back(std::move(action));
    else
        m_delayed.push_back({m_clock->Time() + delay, std::move(action)});
}

void MainThreadQueue::Open(const Clock& clock) {
    std::lock_guard lock(m_mutex);
    m_clock = &clock;
}

void MainThreadQueue::RunCurrentActions() {
    for (const auto& action : m_current) CatchAndLog("Main-thread queue", action);
    m_current.clear();
}

void MainThreadQueue::Update() {
    // Run the actions without the lock, since they may queue others.
    {
        std::lock_guard lock(m_mutex);
        m_current.swap(m_actions);
    }
    RunCurrentActions();

    // Look for delayed actions only after running the others: those may have queued actions with a negative
    // delay, which are due at once.
    {
        std::lock_guard lock(m_mutex);
        const auto isDue = [this](const Delayed& delayed) { return delayed.due <= m_clock->Time(); };
        for (Delayed& delayed : m_delayed) {
            if (isDue(delayed)) m_current.push_back(std::move(delayed.action));
        }
        std::erase_if(m_delayed, isDue);
    }
    RunCurrentActions();
}

void MainThreadQueue::Close() {
    // These outlive the lock, since destructors of the actions may call Queue().
    std::vector<std::function<void()>> actions;
    std::vector<Delayed> delayed;

    std::lock_guard lock(m_mutex);
    m_clock = nullptr;  // from now on, Queue() drops all actions
    actions.swap(m_actions);
    delayed.swap(m_delayed);
}

void ReleaseOnMainThread(std::shared_ptr<void> thing) {
    // The action does nothing. The main thread destroys it after its run, and `thing` with it.
    MainThreadQueue::Get().Queue([thing = std::move(thing)] {});
}

}  // namespace engine
