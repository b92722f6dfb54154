#include "client/scene/streaming/PrefabHandlerManager.h"

#include <algorithm>

#include "engine/scene/Application.h"

namespace Telvo::VR::Vask {

void PrefabHandlerManager::OnCreated() { Owner().SurviveSceneLoads(); }

engine::Catalog& PrefabHandlerManager::Catalog() const {
    return customResource ? engine::Catalog::OfSpace() : engine::Catalog::OfClient();
}

void PrefabHandlerManager::RegPrefabHandler(PrefabHandler& prefabHandler, int32_t loadLevel) {
    if (canLoadLevel >= loadLevel)
        UpdateOneHandler(&prefabHandler, false);
    else
        preWaitPrefabHandlers[loadLevel].emplace_back(&prefabHandler);
}

void PrefabHandlerManager::StartLoadPrefab(int32_t level) {
    firstTimeWaitPrefabCount = firstTimeLoadedPrefabCount = 0;
    canLoadLevel = level;
    for (auto& [waitsFor, queue] : preWaitPrefabHandlers) {
        if (waitsFor > level) break;
        for (const auto& handler : std::exchange(queue, {})) UpdateOneHandler(handler, true);
    }
}

void PrefabHandlerManager::UpdateOneHandler(const engine::Ref<PrefabHandler>& handler, bool isFirstTime) {
    if (!handler) return;
    const float distance = handler->UpdateCheckDistance(isFirstTime);
    const float time = (distance - handler->curPrefabConfig.loadDistance) / MOVE_SPEED;
    const auto level = std::find_if(updateTimeLevels.begin(), updateTimeLevels.end() - 1,
                                    [&](float length) { return length >= time; });
    waitUpdatePrefabHandlers[static_cast<size_t>(level - updateTimeLevels.begin())].push_back(handler);
}

void PrefabHandlerManager::OnFrame() {
    const double now = engine::Application::Get().clock.RealTime();
    for (size_t i = 0; i < Levels; ++i) {
        if (now < lastUpdateTimes[i] + updateTimeLevels[i]) continue;
        lastUpdateTimes[i] = now;
        // Empty the queue first. Pieces that UpdateOneHandler() adds to the same queue again have to wait for
        // its next turn.
        m_turn.clear();
        m_turn.swap(waitUpdatePrefabHandlers[i]);
        for (const auto& handler : m_turn) UpdateOneHandler(handler, false);
    }
}

void PrefabHandlerManager::OnPrefabNeedLoad() {
    if (firstTimeWaitPrefabCount != -1) ++firstTimeWaitPrefabCount;
}

void PrefabHandlerManager::OnPrefabLoaded() {
    if (firstTimeWaitPrefabCount == -1 || ++firstTimeLoadedPrefabCount != firstTimeWaitPrefabCount) return;
    firstTimeWaitPrefabCount = -1;
    firstTimeLoadedPrefabCount = 0;
    engine::MessageBus::Get().Post(OnBigWorldFirstTimeLoadFinished);
}

}  // namespace Telvo::VR::Vask
