#pragma once

#include <condition_variable>
#include <deque>
#include <functional>
#include <mutex>
#include <thread>
#include <vector>

namespace engine {

/// A pool of threads for short work off the main thread: decoding, checksums, file access.
///
/// Don't run work here that waits, for example for the network: it needs a thread of its own, or it would
/// hold up other work. In a Task, use RunInBackground(), which runs work on this pool and returns its result.
class WorkPool {
public:
    static constexpr size_t Threads = 8;

    /// Returns the process's pool, and creates it on first use. The destructor waits for running work and
    /// drops work that hasn't begun.
    static WorkPool& Shared();
    ~WorkPool();

    /// Queues `work`. Any thread may call this. Work starts in the order of the calls. Exceptions are logged.
    void Run(std::function<void()> work);

private:
    void ProcessQueue();

    std::mutex m_mutex;
    /// Notified when work is queued, and when the pool is being destroyed.
    std::condition_variable m_wakeUp;
    std::deque<std::function<void()>> m_queue;
    std::vector<std::thread> m_threads;
    /// The number of threads that wait for work.
    size_t m_idleThreads = 0;
    /// Set by the destructor: threads end instead of taking more work.
    bool m_ending = false;
};

}  // namespace engine
