#include "engine/base/WorkPool.h"

#include "engine/base/Log.h"

namespace engine {

WorkPool& WorkPool::Shared() {
    static WorkPool pool;
    return pool;
}

WorkPool::~WorkPool() {
    {
        std::lock_guard lock(m_mutex);
        m_ending = true;
        m_wakeUp.notify_all();
    }
    for (std::thread& thread : m_threads) thread.join();
}

void WorkPool::Run(std::function<void()> work) {
    std::lock_guard lock(m_mutex);
    m_queue.push_back(std::move(work));
    // A waiting thread still counts as idle when it was notified, until it takes its work from the queue.
    const bool needsMoreThreads = m_idleThreads < m_queue.size();
    if (needsMoreThreads && m_threads.size() < Threads) m_threads.emplace_back([this] { ProcessQueue(); });
    m_wakeUp.notify_one();
}

void WorkPool::ProcessQueue() {
    std::unique_lock lock(m_mutex);
    for (;;) {
        ++m_idleThreads;
        m_wakeUp.wait(lock, [this] { return m_ending || !m_queue.empty(); });
        --m_idleThreads;
        if (m_ending) return;  // the rest of the queue is dropped

        // Run and destroy the work while the mutex is unlocked: both may take long, or queue more work.
        {
            const std::function<void()> work = std::move(m_queue.front());
            m_queue.pop_front();
            lock.unlock();
            CatchAndLog("Background work", work);
        }
        lock.lock();
    }
}

}  // namespace engine
