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

void UpdateManager::AddTimerEndEvents(float timingtime, Callback events) {
    const auto own = std::make_shared<Callback>();
    *own = [this, own, events = std::move(events), end = engine::Now() + timingtime] {
        if (engine::Now() < end) return;
        // Remove the timer first, so that it doesn't fire again if `events` throws. `check` keeps this lambda
        // alive until it returns.
        const Callback check = std::exchange(*own, nullptr);
        RemoveCallBack(check);
        events();
    };
    m_update += *own;
}

UpdateManager::Callback UpdateManager::AddTimerUpdateEvents(float timingtime, Callback events) {
    Callback check = [events = std::move(events), timingtime, next = engine::Now() + timingtime]() mutable {
        if (engine::Now() < next) return;
        next = engine::Now() + timingtime;
        events();
    };
    m_update += check;
    return check;
}

const engine::Seconds& CoroWaitManager::GetWaitForSeconds(float time) {
    static std::map<float, engine::Seconds>& waits = *new std::map<float, engine::Seconds>;
    return waits.try_emplace(time, time).first->second;
}

}  // namespace LOM::Ivra
