#include "client/scene/registry/RunAll.h"

#include "client/framework/App.h"

namespace Telvo::Zuzi::QEL::SCSceneLoader {

engine::Task<> RunAll(std::vector<engine::Task<>> tasks) {
    constexpr size_t MaxRunning = 16;
    std::vector<engine::TaskHandle> running;
    size_t started = 0;
    while (started < tasks.size() || !running.empty()) {
        while (started < tasks.size() && running.size() < MaxRunning) {
            engine::Task<>& next = tasks[started];
            ++started;
            running.push_back(APPFramework::Utility::App::Instance()->StartTask(std::move(next)));
        }
        co_await engine::NextFrame();
        std::erase_if(running, [](const engine::TaskHandle& task) { return !task.Running(); });
    }
}

}  // namespace Telvo::Zuzi::QEL::SCSceneLoader
