#include "client/avatar/kit/UpdateManager.h"

#include <map>

#include "client/framework/App.h"
#include "engine/scene/Application.h"

namespace LOM::Ivra {

UpdateManager::UpdateManager() { Telvo::APPFramework::Utility::App::Instance()->StartTask(Run()); }

engine::Task<> UpdateManager::Run() {
    while (true) {
        RunCallBack();
        co_await engine::NextFrame();
    }
}

void UpdateManager::AddTimerEndEvents(float delay, Callback callback) {
    // The timer is a callback that checks the time in every frame. It captures a pointer to itself, so that
    // it can remove itself when the time has come.
    const auto timer = std::make_shared<Callback>();
    *timer = [this, timer, callback = std::move(callback), end = engine::Now() + delay] {
        if (engine::Now() < end) return;

        // `*timer` is this lambda. Remove it first, so that it doesn't fire again if `callback` throws.
        // `self` keeps it alive until it returns.
        const Callback self = std::exchange(*timer, nullptr);
        RemoveCallBack(self);
        callback();
    };
    m_update += *timer;
}

UpdateManager::Callback UpdateManager::AddTimerUpdateEvents(float interval, Callback callback) {
    // The timer is a callback that checks the time in every frame.
    Callback timer = [callback = std::move(callback), interval, next = engine::Now() + interval]() mutable {
        if (engine::Now() < next) return;
        next = engine::Now() + interval;
        callback();
    };
    m_update += timer;
    return timer;
}

const engine::Seconds& CoroWaitManager::GetWaitForSeconds(float time) {
    // Like the singletons, the map is never destroyed.
    static std::map<float, engine::Seconds>& waits = *new std::map<float, engine::Seconds>;
    return waits.try_emplace(time, time).first->second;
}

}  // namespace LOM::Ivra
