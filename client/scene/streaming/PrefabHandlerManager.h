#pragma once

#include <array>
#include <map>
#include <vector>

#include "client/framework/Singleton.h"
#include "client/scene/streaming/PrefabHandler.h"
#include "engine/scene/MessageBus.h"

namespace Telvo::VR::Vask {

/// Measures the pieces of a world now and then: the farther the user is, the later again.
///
/// Pieces wait until their load level is allowed. Start the next level when "OnBigWorldFirstTimeLoadFinished"
/// has come for the last one, since each start counts anew.
class PrefabHandlerManager : public Singleton2<PrefabHandlerManager> {
public:
    /// All pieces that a level's start has found near are there, or can't be had. Not posted when there were
    /// none.
    static constexpr engine::Topic<> OnBigWorldFirstTimeLoadFinished{"OnBigWorldFirstTimeLoadFinished"};
    /// Metres a second: nobody comes nearer any faster.
    static constexpr float MOVE_SPEED = 50;

    /// Pieces come from the packages of worlds; false takes them from the client's own content.
    bool customResource = true;

    void RegPrefabHandler(PrefabHandler& prefabHandler, int32_t loadLevel);
    void StartLoadPrefab(int32_t level);
    /// Pieces that come later wait again. Those that are measured already go on.
    void StopLoadPrefab() { canLoadLevel = -1; }

    // --- For the pieces

    engine::Catalog& Catalog() const;
    /// One that a start has found near begins to load.
    void OnPrefabNeedLoad();
    /// One is there, or will never come.
    void OnPrefabLoaded();

    void OnCreated() override;
    void OnFrame() override;

    BOOST_DESCRIBE_CLASS(PrefabHandlerManager, (Singleton2<PrefabHandlerManager>), (), (), ())

private:
    using Queue = std::vector<engine::Ref<PrefabHandler>>;

    void UpdateOneHandler(const engine::Ref<PrefabHandler>& handler, bool isFirstTime);

    static constexpr size_t Levels = 7;
    /// Seconds from one look to the next.
    static constexpr std::array<float, Levels> updateTimeLevels{0.5f, 1, 2, 5, 10, 15, 20};

    std::map<int32_t, Queue> preWaitPrefabHandlers;
    std::array<Queue, Levels> waitUpdatePrefabHandlers;
    std::array<double, Levels> lastUpdateTimes{};
    /// Those being measured, kept for its memory.
    Queue m_turn;
    int32_t canLoadLevel = -1;
    /// -1 when nothing is counted.
    int32_t firstTimeWaitPrefabCount = -1, firstTimeLoadedPrefabCount = 0;
};

}  // namespace Telvo::VR::Vask
