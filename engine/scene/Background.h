#pragma once

#include <atomic>
#include <chrono>
#include <future>
#include <memory>
#include <type_traits>

#include "engine/base/WorkPool.h"
#include "engine/scene/MainThreadQueue.h"
#include "engine/scene/Task.h"

namespace engine {

/// Work on the engine's pool of threads that a task waits for, or that somebody asks now and then.
///
/// Nobody has to wait for it: when this goes, work that hasn't begun is dropped, and other work runs out. Who
/// has to know that nothing is touched afterwards calls End().
template <typename R>
class BackgroundWork : public NamedStep {
public:
    template <typename F>
    explicit BackgroundWork(F&& work) : m_work(std::make_shared<Work>(std::forward<F>(work))) {
        m_result = m_work->task.get_future();
        WorkPool::Shared().Run([work = m_work]() mutable {
            work->Run();
            // The main thread may have let go of the result, which ends there all the same.
            if constexpr (!std::is_void_v<R>) EndOnMainThread(std::move(work));
        });
    }
    ~BackgroundWork() override { m_work->begun = true; }

    bool KeepWaiting() override {
        return m_result.valid() && m_result.wait_for(std::chrono::seconds(0)) != std::future_status::ready;
    }
    /// What the work gave or threw; once. Works itself when no thread has begun, else blocks until it's over.
    R Result() {
        m_work->Run();
        return m_result.get();
    }
    /// Drops the work, which gives no result then, or waits for what has begun.
    void End() {
        if (!m_work->begun.exchange(true))
            m_result = {};
        else if (m_result.valid())
            m_result.wait();
    }

private:
    struct Work {
        template <typename F>
        explicit Work(F&& work) : task(std::forward<F>(work)) {}
        void Run() {
            if (!begun.exchange(true)) task();
        }
        std::packaged_task<R()> task;
        std::atomic<bool> begun{false};
    };

    std::shared_ptr<Work> m_work;
    std::future<R> m_result;
};

/// Runs `work` beside the main thread:
///
///     const auto sum = Background([path] { return Checksum(path); });
///     if (co_await sum != expected) ...
///
/// It knows only what it's given, and touches no scene.
template <typename F>
auto Background(F&& work) {
    return std::make_shared<BackgroundWork<std::invoke_result_t<F&>>>(std::forward<F>(work));
}

}  // namespace engine
