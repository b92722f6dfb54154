#pragma once

#include <cstdint>
#include <functional>
#include <vector>

#include "engine/scene/SceneObject.h"

namespace Telvo::Zuzi::QEL::MetaCore {

/// A pool of objects made from one template, for things that are needed often but briefly, such as players of
/// short sounds.
///
/// The pool never destroys its objects. Get() skips objects that were destroyed with their scene.
class GameObjectPool {
public:
    using Action = std::function<void(engine::SceneObject&)>;

    explicit GameObjectPool(engine::SceneObject* source, Action actionOnGet = nullptr,
                            Action actionOnRelease = nullptr)
        : m_onGet(std::move(actionOnGet)), m_onRelease(std::move(actionOnRelease)), m_template(source) {}

    /// Returns an active object: the one that was released last, or a new one if the pool is empty. If
    /// `survivesSceneLoads` is true, a new object survives scene loads.
    engine::SceneObject* Get(bool survivesSceneLoads);
    /// Deactivates the object and puts it into the pool. Logs an error if it's in the pool already.
    void Release(engine::SceneObject* object);

    /// Returns the number of objects created so far, including destroyed ones.
    int32_t countAll() const { return m_countAll; }
    int32_t countInactive() const { return static_cast<int32_t>(m_released.size()); }
    int32_t countActive() const { return countAll() - countInactive(); }

private:
    /// The released objects. Some of them may have been destroyed with their scene.
    std::vector<engine::Ref<engine::SceneObject>> m_released;
    Action m_onGet, m_onRelease;
    /// The template of all objects.
    engine::Ref<engine::SceneObject> m_template;
    int32_t m_countAll = 0;
};

}  // namespace Telvo::Zuzi::QEL::MetaCore
