#include "client/scene/registry/RunAll.h"

#include "client/framework/App.h"

namespace Telvo::Zuzi::QEL::SCSceneLoader {

engine::Task<> RunAll(std::vector<engine::Task<>> works) {
    constexpr size_t AtOnce = 16;
    std::vector<engine::TaskHandle> running;
    size_t begun = 0;
    while (begun < works.size() || !running.empty()) {
        while (begun < works.size() && running.size() < AtOnce)
            running.push_back(APPFramework::Utility::App::Instance()->StartTask(std::move(works[begun++])));
        co_await engine::NextFrame();
        std::erase_if(running, [](const engine::TaskHandle& work) { return !work.Running(); });
    }
}

}  // namespace Telvo::Zuzi::QEL::SCSceneLoader
