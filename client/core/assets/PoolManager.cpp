#include "client/core/assets/PoolManager.h"

#include <algorithm>

#include "client/core/assets/AssetsCenter.h"
#include "engine/assets/Catalog.h"
#include "engine/base/Errors.h"

namespace Telvo::Zuzi::QEL::MetaCore {

void PoolManager::warmPool(SceneObject& prefab, int32_t size) {
    if (m_poolsByTemplate.Has(&prefab)) {
        throw engine::InvalidArgumentError(
            engine::Format("Pool for prefab {0} has already been created", prefab.Name()));
    }

    const auto createObject = [this, source = engine::Ref(&prefab)] {
        return engine::Ref(InstantiatePrefab(*source));
    };
    m_poolsByTemplate.Set(&prefab, std::make_unique<Pool>(createObject, size));
    // Let OnFrame() log the new pool.
    m_isStatusOutdated = true;
}

engine::SceneObject* PoolManager::spawnObject(SceneObject& prefab, engine::Vector3 position,
                                              engine::Quaternion rotation) {
    if (!m_poolsByTemplate.Has(&prefab)) warmPool(prefab, 1);
    Pool& pool = *m_poolsByTemplate.At(&prefab);

    // Skip objects that were destroyed with their scene. The pool now counts them as used, so it doesn't
    // return them again.
    engine::Ref<SceneObject> clone;
    while (!clone) clone = pool.GetItem();

    clone->Transform().SetPosition(position);
    clone->Transform().SetRotation(rotation);
    clone->SetActive(true);
    m_poolsByObject[clone] = &pool;
    // The number of objects in use has changed, which OnFrame() may log.
    m_isStatusOutdated = true;
    return clone.Get();
}

void PoolManager::releaseObject(SceneObject* clone) {
    if (!clone) return;
    clone->SetActive(false);
    engine::LogWarning("池子删除: {0}", clone->Name());

    const auto found = m_poolsByObject.find(clone);
    if (found == m_poolsByObject.end()) {
        engine::LogWarning("No pool contains the object: {0}", clone->Name());
        return;
    }

    Pool& pool = *found->second;
    pool.ReleaseItem(clone);
    m_poolsByObject.erase(found);
    // The number of objects in use has changed, which OnFrame() may log.
    m_isStatusOutdated = true;
}

engine::SceneObject* PoolManager::InstantiatePrefab(const SceneObject& prefab) const {
    return engine::Instantiate(prefab, Root());
}

void PoolManager::InstantiatePrefab(const std::string& path,
                                    std::function<void(SceneObject*)> callback) const {
    const std::string key = AssetsCenter::GetAssetsPath(path);
    const auto onLoaded =
        [key, callback = std::move(callback)](const engine::LoadRequestOf<engine::Ref<SceneObject>>& load) {
            if (!load.Result()) engine::LogError("Can't create an object from {0}: {1}", key, load.Error());
            if (callback) callback(load.Result().Get());
        };
    engine::Catalog::OfClient().Instantiate(key, Root())->Then(onLoaded);
}

int32_t PoolManager::GetUsedCount(SceneObject& prefab) const {
    const auto* pool = m_poolsByTemplate.Find(&prefab);
    return pool ? CountUsed(**pool) : 0;
}

/// Returns how many objects of the pool are in use.
int32_t PoolManager::CountUsed(const Pool& pool) const {
    const auto isUsedObjectOfPool = [&](const auto& entry) {
        const auto& [object, poolOfObject] = entry;
        // Objects that were destroyed while they were in use are still listed, but null.
        return object && poolOfObject == &pool;
    };
    return static_cast<int32_t>(
        std::count_if(m_poolsByObject.begin(), m_poolsByObject.end(), isUsedObjectOfPool));
}

void PoolManager::OnFrame() {
    if (logStatus && m_isStatusOutdated) PrintStatus();
}

void PoolManager::PrintStatus() {
    for (const auto& [prefab, pool] : m_poolsByTemplate) {
        engine::LogInfo("Object Pool for Prefab: {0} In Use: {1} Total {2}", prefab ? prefab->Name() : "",
                        CountUsed(*pool), pool->Count());
    }
    m_isStatusOutdated = false;
}

}  // namespace Telvo::Zuzi::QEL::MetaCore
