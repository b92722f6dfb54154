#pragma once

#include <vector>

#include "engine/scene/SceneObject.h"

namespace Telvo::VR::IME::Keyboard {

/// A pool of the cells that show words in the candidate strip.
class CandidateItemPool {
public:
    explicit CandidateItemPool(engine::SceneObject* pooledItem) : pooledItem(pooledItem) {}

    /// Returns an active cell below `parent`. Creates a new one if none is free.
    engine::SceneObject* GetPooledObject(engine::SceneObject& parent);
    /// Hides a cell, and frees it for another word.
    void RecycleObject(engine::SceneObject& cell);
    /// Destroys all cells, including those in use.
    void Clear();

private:
    struct Cell {
        engine::Ref<engine::SceneObject> object;
        /// Whether the cell is in use. The state of its object doesn't tell that: while the canvas is hidden,
        /// the objects of used cells are inactive, too.
        bool inUse;
    };

    engine::Ref<engine::SceneObject> pooledItem;
    std::vector<Cell> pool;
};

}  // namespace Telvo::VR::IME::Keyboard
