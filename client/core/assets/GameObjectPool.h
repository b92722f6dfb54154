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

    explicit GameObjectPool(engine::SceneObject* go, Action actionOnGet = nullptr,
                            Action actionOnRelease = nullptr)
        : m_ActionOnGet(std::move(actionOnGet)), m_ActionOnRelease(std::move(actionOnRelease)), m_Go(go) {}

    /// Returns an active object: the one that was released last, or a new one if the pool is empty. If
    /// `needDontDestroyOnLoad` is true, a new object survives scene loads.
    engine::SceneObject* Get(bool needDontDestroyOnLoad);
    /// Deactivates the object and puts it into the pool. Logs an error if it's in the pool already.
    void Release(engine::SceneObject* element);

    /// Returns the number of objects created so far, including destroyed ones.
    int32_t countAll() const { return m_countAll; }
    int32_t countInactive() const { return static_cast<int32_t>(m_Stack.size()); }
    int32_t countActive() const { return countAll() - countInactive(); }

private:
    std::vector<engine::Ref<engine::SceneObject>> m_Stack;
    Action m_ActionOnGet, m_ActionOnRelease;
    engine::Ref<engine::SceneObject> m_Go;
    int32_t m_countAll = 0;
};

}  // namespace Telvo::Zuzi::QEL::MetaCore
