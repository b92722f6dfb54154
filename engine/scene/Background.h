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

/// Work on the engine's thread pool, created by RunInBackground(). Tasks can await it. Other code can call
/// KeepWaiting() until it returns false, and then Result().
///
/// The destructor doesn't wait: it cancels work that hasn't begun, and lets other work run to its end.
template <typename R>
class BackgroundWork : public LambdaStep {
public:
    template <typename F>
    explicit BackgroundWork(F&& work) : m_work(std::make_shared<Work>(std::forward<F>(work))) {
        m_result = m_work->task.get_future();
        WorkPool::Shared().Run([work = m_work]() mutable {
            work->Run();
            // Results are always destroyed on the main thread. If nobody has taken this one, it's still part
            // of the work, so release the work there.
            if constexpr (!std::is_void_v<R>) ReleaseOnMainThread(std::move(work));
        });
    }
    ~BackgroundWork() override { m_work->begun = true; }

    bool KeepWaiting() override {
        return m_result.valid() && m_result.wait_for(std::chrono::seconds(0)) != std::future_status::ready;
    }
    /// Returns what the work returned, or throws what it threw. Call this only once. If no thread has begun
    /// the work, runs it here; otherwise blocks until it has finished.
    R Result() {
        m_work->Run();
        return m_result.get();
    }
    /// Cancels the work if no thread has begun it; then there is no result. Otherwise blocks until it has
    /// finished. Call this before you change or destroy something that the work uses.
    void CancelOrWait() {
        const bool wasBegun = m_work->begun.exchange(true);
        if (!wasBegun) {
            m_result = {};
            return;
        }
        // There is nothing to wait for if the work was cancelled before, or if Result() has been called.
        if (m_result.valid()) m_result.wait();
    }

private:
    struct Work {
        template <typename F>
        explicit Work(F&& work) : task(std::forward<F>(work)) {}
        void Run() {
            const bool wasBegun = begun.exchange(true);
            if (!wasBegun) task();
        }
        std::packaged_task<R()> task;
        /// Set by the thread that runs the task, so that no other does. Cancelling the work also sets it.
        std::atomic<bool> begun{false};
    };

    std::shared_ptr<Work> m_work;
    std::future<R> m_result;
};

/// Runs `work` on another thread. A task can await the result:
///
///     const auto sum = RunInBackground([path] { return Checksum(path); });
///     if (co_await sum != expected) ...
///
/// `work` must not touch scene objects. Let it capture copies of all that it needs.
template <typename F>
auto RunInBackground(F&& work) {
    return std::make_shared<BackgroundWork<std::invoke_result_t<F&>>>(std::forward<F>(work));
}

}  // namespace engine
