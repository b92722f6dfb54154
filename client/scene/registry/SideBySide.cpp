#include "client/scene/registry/SideBySide.h"

#include <limits>

#include "client/framework/App.h"
#include "engine/scene/Application.h"

namespace Telvo::Zuzi::QEL::SCSceneLoader {

engine::Task<> SideBySide(std::vector<engine::Task<>> works) {
    constexpr size_t AtOnce = 16;
    /// In seconds, after the last one that has ended.
    constexpr double Patience = 10;
    const auto now = [] { return engine::Application::Get().clock.Time(); };
    std::vector<engine::TaskHandle> running;
    size_t begun = 0;
    // On a slow line the first one may take longer.
    double end = std::numeric_limits<double>::infinity();
    while (now() < end) {
        while (begun < works.size() && running.size() < AtOnce)
            running.push_back(APPFramework::Utility::App::Instance()->StartTask(std::move(works[begun++])));
        const auto ended = [](const engine::TaskHandle& work) { return !work.Running(); };
        if (std::erase_if(running, ended) > 0)
            end = now() + Patience;
        else if (running.empty())
            break;
        else
            co_await engine::NextFrame();
    }
}

}  // namespace Telvo::Zuzi::QEL::SCSceneLoader
