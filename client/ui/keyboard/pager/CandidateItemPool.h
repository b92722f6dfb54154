#pragma once

#include <vector>

#include "engine/scene/SceneObject.h"

namespace Telvo::VR::IME::Keyboard {

/// The strip's cells, made when needed and used again for other words.
class CandidateItemPool {
public:
    explicit CandidateItemPool(engine::SceneObject* pooledItem) : pooledItem(pooledItem) {}

    /// A free cell or a new one, active and in its place under `parent`.
    engine::SceneObject* GetPooledObject(engine::SceneObject& parent);
    void RecycleObject(engine::SceneObject& cell);
    /// Ends every cell, also those in use.
    void Clear();

private:
    struct Cell {
        engine::Ref<engine::SceneObject> object;
        /// Kept apart from the object's own state: under a hidden canvas no cell is active.
        bool inUse;
    };

    engine::Ref<engine::SceneObject> pooledItem;
    std::vector<Cell> pool;
};

}  // namespace Telvo::VR::IME::Keyboard
