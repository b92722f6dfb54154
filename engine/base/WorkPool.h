#pragma once

#include <condition_variable>
#include <deque>
#include <functional>
#include <mutex>
#include <thread>
#include <vector>

namespace engine {

/// The threads for short work beside the main one: decoding, checksums, files.
///
/// Whatever waits for others, such as the network, has a thread of its own or it would hold up the rest.
/// Tasks use it through Background.h, which brings the result back.
class WorkPool {
public:
    static constexpr size_t Threads = 8;

    /// Made on first use. Its end waits for the work that has begun and drops the rest.
    static WorkPool& Shared();
    ~WorkPool();

    /// In the order in which it came, from any thread. An error is logged.
    void Run(std::function<void()> work);

private:
    void Work();

    std::mutex m_mutex;
    std::condition_variable m_changed;
    std::deque<std::function<void()>> m_queue;
    std::vector<std::thread> m_threads;
    size_t m_idle = 0;
    bool m_ending = false;
};

}  // namespace engine
