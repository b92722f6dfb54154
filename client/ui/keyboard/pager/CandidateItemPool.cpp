#include "client/ui/keyboard/pager/CandidateItemPool.h"

#include <algorithm>

namespace Telvo::VR::IME::Keyboard {

using engine::SceneObject;

SceneObject* CandidateItemPool::GetPooledObject(SceneObject& parent) {
    // Remove destroyed cells from the pool. Free cells are root objects of a scene, so they're destroyed when
    // the scene is closed.
    std::erase_if(pool, [](const Cell& cell) { return !cell.object; });

    const auto freeCell = std::ranges::find(pool, false, &Cell::inUse);
    const bool areAllInUse = freeCell == pool.end();
    if (areAllInUse) {
        SceneObject* newCell = engine::Instantiate(*pooledItem, &parent);
        pool.push_back({.object = newCell, .inUse = true});
        newCell->SetActive(true);
        return newCell;
    }

    freeCell->inUse = true;
    SceneObject* cell = freeCell->object.Get();
    cell->SetParent(&parent, /*keepWorld=*/false);
    cell->Transform().SetLocalPosition({});
    cell->Transform().SetLocalRotation({});
    cell->Transform().SetLocalScale(engine::Vector3::One());
    cell->SetActive(true);
    return cell;
}

void CandidateItemPool::RecycleObject(SceneObject& cell) {
    cell.SetActive(false);
    cell.SetParent(nullptr, /*keepWorld=*/false);

    const auto found = std::ranges::find(pool, &cell, [](const Cell& pooled) { return pooled.object.Get(); });
    if (found != pool.end()) found->inUse = false;
}

void CandidateItemPool::Clear() {
    for (const Cell& cell : pool) {
        if (cell.object) cell.object->Destroy();
    }
    pool.clear();
}

}  // namespace Telvo::VR::IME::Keyboard
