#pragma once

#include <chrono>
#include <future>
#include <memory>
#include <type_traits>

#include "engine/base/WorkPool.h"
#include "engine/scene/Task.h"

namespace engine {

/// Work on the engine's pool of threads that a task waits for, or that somebody asks now and then.
///
/// Its end waits for the work: whoever stops the task knows that nothing is touched afterwards.
template <typename R>
class BackgroundWork : public NamedStep {
public:
    template <typename F>
    explicit BackgroundWork(F&& work) {
        const auto task = std::make_shared<std::packaged_task<R()>>(std::forward<F>(work));
        m_result = task->get_future();
        WorkPool::Shared().Run([task] { (*task)(); });
    }
    ~BackgroundWork() override {
        if (m_result.valid()) m_result.wait();
    }

    bool KeepWaiting() override {
        return m_result.wait_for(std::chrono::seconds(0)) != std::future_status::ready;
    }
    /// What the work gave or threw; once. Blocks until it's over.
    R Result() { return m_result.get(); }

private:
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
