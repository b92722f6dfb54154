#include "engine/scene/MainThreadQueue.h"

#include "engine/base/Log.h"
#include "engine/scene/Clock.h"

namespace engine {

MainThreadQueue& MainThreadQueue::Get() {
    static MainThreadQueue& queue = *new MainThreadQueue;
    return queue;
}

void MainThreadQueue::Queue(std::function<void()> action, double delay) {
    std::lock_guard lock(m_mutex);
    if (!m_clock) return;
    if (delay == 0)
        m_actions.push_back(std::move(action));
    else
        m_delayed.push_back({m_clock->Time() + delay, std::move(action)});
}

void MainThreadQueue::Open(const Clock& clock) {
    std::lock_guard lock(m_mutex);
    m_clock = &clock;
}

void MainThreadQueue::Update() {
    {
        std::lock_guard lock(m_mutex);
        m_current.swap(m_actions);
    }
    for (const auto& action : m_current) CatchAndLog("Main-thread queue", action);
    m_current.clear();

    // Look for delayed actions only after running the others: those may have queued actions with a negative
    // delay, which are due at once.
    {
        std::lock_guard lock(m_mutex);
        size_t kept = 0;
        for (Delayed& delayed : m_delayed) {
            if (delayed.due <= m_clock->Time())
                m_current.push_back(std::move(delayed.action));
            else
                std::swap(m_delayed[kept++], delayed);
        }
        m_delayed.resize(kept);
    }
    for (const auto& action : m_current) CatchAndLog("Main-thread queue", action);
    m_current.clear();
}

void MainThreadQueue::Close() {
    std::vector<std::function<void()>> actions;
    std::vector<Delayed> delayed;
    std::lock_guard lock(m_mutex);
    m_clock = nullptr;
    actions.swap(m_actions);
    delayed.swap(m_delayed);
}

void ReleaseOnMainThread(std::shared_ptr<void> thing) {
    MainThreadQueue::Get().Queue([thing = std::move(thing)] {});
}

}  // namespace engine
