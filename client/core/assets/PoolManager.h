#pragma once

#include <functional>
#include <string>
#include <unordered_map>

#include "client/core/ObjectPool.h"
#include "client/framework/Singleton.h"
#include "engine/base/OrderedMap.h"

namespace Telvo::Zuzi::QEL::MetaCore {

/// Reuses objects that are made from templates. Each template has its own pool.
///
/// The pools are destroyed with the manager, but the objects stay in their scenes. Objects that were
/// destroyed are never handed out.
class PoolManager : public VR::Singleton2<PoolManager> {
public:
    using SceneObject = engine::SceneObject;

    /// Whether to log how many objects are in use, each time this has changed.
    bool logStatus = false;
    /// Parent of all new objects. If it's null, they go to the root of the active scene.
    engine::Ref<engine::Transform> root;

    /// Creates the template's pool with `size` objects. They're active if the template is. Throws an
    /// InvalidArgumentError if the template already has a pool.
    void warmPool(SceneObject& prefab, int32_t size);
    /// Returns an object from the template's pool, which is created or grows if necessary. Activates the
    /// object and places it at this position and rotation in the world.
    SceneObject* spawnObject(SceneObject& prefab, engine::Vector3 position = {},
                             engine::Quaternion rotation = {});
    /// Deactivates the object and puts it back into its pool. If the object isn't in use, for example because
    /// it was released before, only deactivates it and logs a warning.
    void releaseObject(SceneObject* clone);

    static void WarmPool(SceneObject& prefab, int32_t size) { Instance()->warmPool(prefab, size); }
    static SceneObject* SpawnObject(SceneObject& prefab, engine::Vector3 position = {},
                                    engine::Quaternion rotation = {}) {
        return Instance()->spawnObject(prefab, position, rotation);
    }
    static void ReleaseObject(SceneObject* clone) { Instance()->releaseObject(clone); }

    // The next two functions create objects that don't belong to a pool.
    SceneObject* InstantiatePrefab(const SceneObject& prefab) const;
    /// Loads a shipped template by name and creates an object from it. If that fails, logs an error and
    /// passes null.
    void InstantiatePrefab(const std::string& path, std::function<void(SceneObject*)> callback) const;

    /// Returns how many of the template's objects are in use.
    int32_t GetUsedCount(SceneObject& prefab) const;

    void OnFrame() override;

    BOOST_DESCRIBE_CLASS(PoolManager, (VR::Singleton2<PoolManager>), (logStatus, root), (), ())

private:
    using Pool = ObjectPool<engine::Ref<SceneObject>>;

    SceneObject* Root() const { return root ? &root->Owner() : nullptr; }
    int32_t CountUsed(const Pool& pool) const;
    void PrintStatus();

    engine::OrderedMap<engine::Ref<SceneObject>, std::unique_ptr<Pool>> m_poolsByTemplate;
    /// Objects in use, and the pools that they belong to.
    std::unordered_map<engine::Ref<SceneObject>, Pool*> m_poolsByObject;
    /// Whether the number of objects in use may have changed since the last PrintStatus().
    bool m_isStatusOutdated = false;
};

}  // namespace Telvo::Zuzi::QEL::MetaCore
