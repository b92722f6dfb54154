#pragma once

#include <array>
#include <map>
#include <vector>

#include "client/framework/Singleton.h"
#include "client/scene/streaming/PrefabHandler.h"
#include "engine/scene/MessageBus.h"

namespace Telvo::VR::Vask {

/// Loads the pieces of a large world that are near the user, and unloads the others. Checks distant pieces
/// less often.
///
/// Pieces wait until StartLoadPrefab() allows their load level. Before you start the next level, wait for
/// OnBigWorldFirstTimeLoadFinished: each start resets the count of pieces that have to load.
class PrefabHandlerManager : public Singleton2<PrefabHandlerManager> {
public:
    /// Posted when all pieces of the world that were near the user at the last StartLoadPrefab() have loaded
    /// or failed. Not posted if no piece was near.
    static constexpr engine::Topic<> OnBigWorldFirstTimeLoadFinished{"OnBigWorldFirstTimeLoadFinished"};
    /// The highest speed at which a user can approach a piece of the world, in metres per second. Determines
    /// how often a distant piece is checked.
    static constexpr float MOVE_SPEED = 50;

    /// Whether the pieces are loaded from the content package of the current space. If false, they are loaded
    /// from the client's own content.
    bool customResource = true;

    void RegPrefabHandler(PrefabHandler& prefabHandler, int32_t loadLevel);
    void StartLoadPrefab(int32_t level);
    /// From now on, new pieces of the world wait until the next StartLoadPrefab(). This doesn't affect pieces
    /// whose distance is already being checked.
    void StopLoadPrefab() { m_allowedLevel = -1; }

    // --- Called by the pieces

    engine::Catalog& Catalog() const;
    /// Called when a piece of the world begins to load, if OnBigWorldFirstTimeLoadFinished has to wait for
    /// it.
    void OnPrefabNeedLoad();
    /// Called when a piece that has called OnPrefabNeedLoad() has loaded, has failed or is destroyed.
    void OnPrefabLoaded();

    void OnCreated() override;
    void OnFrame() override;

    BOOST_DESCRIBE_CLASS(PrefabHandlerManager, (Singleton2<PrefabHandlerManager>), (), (), ())

private:
    using Queue = std::vector<engine::Ref<PrefabHandler>>;

    void UpdateOneHandler(const engine::Ref<PrefabHandler>& handler, bool isFirstTime);

    static constexpr size_t IntervalCount = 7;
    /// Seconds between two checks of the user's distance from a piece of the world. The first value is for
    /// near pieces, the last one for the most distant.
    static constexpr std::array<float, IntervalCount> CheckIntervals{0.5f, 1, 2, 5, 10, 15, 20};

    /// Pieces that wait for StartLoadPrefab(), by load level.
    std::map<int32_t, Queue> m_piecesByLoadLevel;
    /// The other pieces, and the real time at which their distance was last checked. There is one entry for
    /// each interval in `CheckIntervals`.
    std::array<Queue, IntervalCount> m_piecesByInterval;
    std::array<double, IntervalCount> m_lastChecks{};
    /// The pieces of the world whose distance OnFrame() is checking. This is a member only to reuse its
    /// memory.
    Queue m_piecesToCheck;
    /// The highest load level whose new pieces don't have to wait. It's -1 before the first StartLoadPrefab()
    /// and after StopLoadPrefab().
    int32_t m_allowedLevel = -1;
    /// `m_awaitedPieces`: number of pieces for which OnBigWorldFirstTimeLoadFinished waits, or -1 before the
    /// first StartLoadPrefab() and after the message has been posted. `m_finishedPieces`: how many of these
    /// pieces have loaded or failed.
    int32_t m_awaitedPieces = -1, m_finishedPieces = 0;
};

}  // namespace Telvo::VR::Vask
