#include "client/core/assets/PoolManager.h"

#include <algorithm>

#include "client/core/assets/AssetsCenter.h"
#include "engine/assets/Catalog.h"
#include "engine/base/Errors.h"

namespace Telvo::Zuzi::QEL::MetaCore {

void PoolManager::warmPool(SceneObject& prefab, int32_t size) {
    if (prefabLookup.Has(&prefab)) {
        throw engine::InvalidArgumentError(
            engine::Format("Pool for prefab {0} has already been created", prefab.Name()));
    }
    const auto make = [this, source = engine::Ref(&prefab)] {
        return engine::Ref(InstantiatePrefab(*source));
    };
    prefabLookup.Set(&prefab, std::make_unique<Pool>(make, size));
    dirty = true;
}

engine::SceneObject* PoolManager::spawnObject(SceneObject& prefab, engine::Vector3 position,
                                              engine::Quaternion rotation) {
    if (!prefabLookup.Has(&prefab)) warmPool(prefab, 1);
    Pool& pool = *prefabLookup.At(&prefab);
    // Skip objects that were destroyed with their scene. They stay marked as used in the pool, so that each
    // of them is skipped only once.
    engine::Ref<SceneObject> clone;
    while (!clone) clone = pool.GetItem();
    clone->Transform().SetPosition(position);
    clone->Transform().SetRotation(rotation);
    clone->SetActive(true);
    instanceLookup[clone] = &pool;
    dirty = true;
    return clone.Get();
}

void PoolManager::releaseObject(SceneObject* clone) {
    if (!clone) return;
    clone->SetActive(false);
    engine::LogWarning("池子删除: {0}", clone->Name());
    const auto found = instanceLookup.find(clone);
    if (found == instanceLookup.end()) {
        engine::LogWarning("No pool contains the object: {0}", clone->Name());
        return;
    }
    found->second->ReleaseItem(clone);
    instanceLookup.erase(found);
    dirty = true;
}

engine::SceneObject* PoolManager::InstantiatePrefab(const SceneObject& prefab) const {
    return engine::Instantiate(prefab, Root());
}

void PoolManager::InstantiatePrefab(const std::string& path,
                                    std::function<void(SceneObject*)> callback) const {
    const std::string key = AssetsCenter::GetAssetsPath(path);
    engine::Catalog::OfClient()
        .Instantiate(key, Root())
        ->Then([key,
                callback = std::move(callback)](const engine::LoadRequestOf<engine::Ref<SceneObject>>& load) {
            if (!load.Result()) engine::LogError("Can't create an object from {0}: {1}", key, load.Error());
            if (callback) callback(load.Result().Get());
        });
}

int32_t PoolManager::GetUsedCount(SceneObject& prefab) const {
    const auto* pool = prefabLookup.Find(&prefab);
    return pool ? CountUsed(**pool) : 0;
}

int32_t PoolManager::CountUsed(const Pool& pool) const {
    return static_cast<int32_t>(
        std::count_if(instanceLookup.begin(), instanceLookup.end(),
                      [&](const auto& entry) { return entry.first && entry.second == &pool; }));
}

void PoolManager::OnFrame() {
    if (logStatus && dirty) PrintStatus();
}

void PoolManager::PrintStatus() {
    for (const auto& [prefab, pool] : prefabLookup) {
        engine::LogInfo("Object Pool for Prefab: {0} In Use: {1} Total {2}", prefab ? prefab->Name() : "",
                        CountUsed(*pool), pool->Count());
    }
    dirty = false;
}

}  // namespace Telvo::Zuzi::QEL::MetaCore
