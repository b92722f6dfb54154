#include "client/scene/streaming/PrefabHandlerManager.h"

#include <algorithm>

#include "engine/scene/Application.h"

namespace Telvo::VR::Vask {

namespace {

/// Value of `m_awaitedPieces` while OnBigWorldFirstTimeLoadFinished waits for nothing.
constexpr int32_t NotCounting = -1;

}  // namespace

void PrefabHandlerManager::OnCreated() { Owner().SurviveSceneLoads(); }

engine::Catalog& PrefabHandlerManager::Catalog() const {
    return customResource ? engine::Catalog::OfSpace() : engine::Catalog::OfClient();
}

void PrefabHandlerManager::RegPrefabHandler(PrefabHandler& prefabHandler, int32_t loadLevel) {
    // A piece waits until StartLoadPrefab() allows its load level. OnBigWorldFirstTimeLoadFinished is only
    // about pieces that have waited, hence `false` for the others.
    if (m_allowedLevel >= loadLevel)
        UpdateOneHandler(&prefabHandler, /*isFirstTime=*/false);
    else
        m_piecesByLoadLevel[loadLevel].emplace_back(&prefabHandler);
}

void PrefabHandlerManager::StartLoadPrefab(int32_t level) {
    // Start a new count of the pieces for which OnBigWorldFirstTimeLoadFinished has to wait. The calls of
    // UpdateOneHandler() below add the pieces that begin to load.
    m_awaitedPieces = 0;
    m_finishedPieces = 0;

    m_allowedLevel = level;
    // The map is sorted by load level, so the loop can end at the first level that isn't allowed yet.
    for (auto& [loadLevel, queue] : m_piecesByLoadLevel) {
        if (loadLevel > level) break;
        for (const auto& handler : std::exchange(queue, {})) UpdateOneHandler(handler, /*isFirstTime=*/true);
    }
}

/// Loads or unloads a piece of the world, depending on its distance from the user. Then schedules the next
/// check of this distance: the farther the piece, the later. `isFirstTime`: see UpdateCheckDistance().
void PrefabHandlerManager::UpdateOneHandler(const engine::Ref<PrefabHandler>& handler, bool isFirstTime) {
    if (!handler) return;
    const float distance = handler->UpdateCheckDistance(isFirstTime);

    // Even at the highest speed, the user needs this many seconds to come so near that the piece must be
    // loaded.
    const float secondsToApproach = (distance - handler->curPrefabConfig.loadDistance) / MOVE_SPEED;

    // Choose the shortest interval that is at least as long, or the last one if all are shorter. OnFrame()
    // checks the distance again when this interval is over.
    const auto lastInterval = CheckIntervals.end() - 1;
    const auto interval = std::find_if(CheckIntervals.begin(), lastInterval,
                                       [&](float seconds) { return seconds >= secondsToApproach; });
    const auto intervalIndex = static_cast<size_t>(interval - CheckIntervals.begin());
    m_piecesByInterval[intervalIndex].push_back(handler);
}

void PrefabHandlerManager::OnFrame() {
    const double now = engine::Application::Get().clock.RealTime();
    for (size_t interval = 0; interval < IntervalCount; ++interval) {
        const double nextCheck = m_lastChecks[interval] + CheckIntervals[interval];
        if (now < nextCheck) continue;
        m_lastChecks[interval] = now;

        // Empty the queue first. Pieces that UpdateOneHandler() adds to the same queue again have to wait for
        // its next turn.
        m_piecesToCheck.clear();
        m_piecesToCheck.swap(m_piecesByInterval[interval]);
        for (const auto& handler : m_piecesToCheck) UpdateOneHandler(handler, /*isFirstTime=*/false);
    }
}

void PrefabHandlerManager::OnPrefabNeedLoad() {
    if (m_awaitedPieces != NotCounting) ++m_awaitedPieces;
}

void PrefabHandlerManager::OnPrefabLoaded() {
    // StartLoadPrefab() hasn't been called yet, or the message has been posted already.
    if (m_awaitedPieces == NotCounting) return;
    ++m_finishedPieces;
    const bool haveAllLoaded = m_finishedPieces == m_awaitedPieces;
    if (!haveAllLoaded) return;

    m_awaitedPieces = NotCounting;
    m_finishedPieces = 0;
    engine::MessageBus::Get().Post(OnBigWorldFirstTimeLoadFinished);
}

}  // namespace Telvo::VR::Vask
