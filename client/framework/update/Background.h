#pragma once

#include <chrono>
#include <functional>
#include <future>

#include "engine/scene/Task.h"

namespace Telvo::APPFramework::Core {

/// Work that would hold up a frame, on a thread of its own while a task waits for it.
///
/// Its end waits for the work: whoever stops the task knows that no file is touched afterwards.
class Background : public engine::WaitStep {
public:
    explicit Background(std::function<void()> work)
        : m_work(std::async(std::launch::async, std::move(work))) {}

    bool KeepWaiting() override {
        return m_work.wait_for(std::chrono::seconds(0)) != std::future_status::ready;
    }
    /// Blocks until it's over. Throws what the work threw; once.
    void Finish() { m_work.get(); }

private:
    std::future<void> m_work;
};

}  // namespace Telvo::APPFramework::Core
