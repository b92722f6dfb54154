#pragma once

#include <functional>
#include <string>
#include <unordered_map>

#include "client/core/ObjectPool.h"
#include "client/framework/Singleton.h"
#include "engine/base/OrderedMap.h"

namespace Telvo::Zuzi::QEL::MetaCore {

/// Hands out copies of templates and takes them back for the next one, with a pool for each template.
///
/// The pools go with the manager's object; the copies stay with their scenes, and one that was destroyed is
/// never handed out.
class PoolManager : public VR::Singleton2<PoolManager> {
public:
    using SceneObject = engine::SceneObject;

    /// Logs what is in use whenever that has changed.
    bool logStatus = false;
    /// Above every copy that is made; may be none.
    engine::Ref<engine::Transform> root;

    /// Makes the template's pool with that many copies, as active as the template. Throws an
    /// InvalidArgumentError when it has one already.
    void warmPool(SceneObject& prefab, int32_t size);
    /// An active copy at this place in the world.
    SceneObject* spawnObject(SceneObject& prefab, engine::Vector3 position = {},
                             engine::Quaternion rotation = {});
    /// Hides it. One that isn't out, also one that was given back before, is only hidden and logged.
    void releaseObject(SceneObject* clone);

    static void WarmPool(SceneObject& prefab, int32_t size) { Instance()->warmPool(prefab, size); }
    static SceneObject* SpawnObject(SceneObject& prefab, engine::Vector3 position = {},
                                    engine::Quaternion rotation = {}) {
        return Instance()->spawnObject(prefab, position, rotation);
    }
    static void ReleaseObject(SceneObject* clone) { Instance()->releaseObject(clone); }

    // Copies without a pool.
    SceneObject* InstantiatePrefab(const SceneObject& prefab) const;
    /// Of a shipped template by its name. None, with a log line, when there is none.
    void InstantiatePrefab(const std::string& path, std::function<void(SceneObject*)> callback) const;

    /// How many copies of the template are out.
    int32_t GetUsedCount(SceneObject& prefab) const;

    void OnFrame() override;

    BOOST_DESCRIBE_CLASS(PoolManager, (VR::Singleton2<PoolManager>), (logStatus, root), (), ())

private:
    using Pool = ObjectPool<engine::Ref<SceneObject>>;

    SceneObject* Root() const { return root ? &root->Owner() : nullptr; }
    int32_t CountUsed(const Pool& pool) const;
    void PrintStatus();

    engine::OrderedMap<engine::Ref<SceneObject>, std::unique_ptr<Pool>> prefabLookup;
    /// Of what is out.
    std::unordered_map<engine::Ref<SceneObject>, Pool*> instanceLookup;
    bool dirty = false;
};

}  // namespace Telvo::Zuzi::QEL::MetaCore
