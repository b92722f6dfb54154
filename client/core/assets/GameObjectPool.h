#pragma once

#include <cstdint>
#include <functional>
#include <vector>

#include "engine/scene/SceneObject.h"

namespace Telvo::Zuzi::QEL::MetaCore {

/// Copies of one template for things that come and go often, such as the players of short sounds.
///
/// Never destroys a copy. Those that go with their scene are forgotten when their turn comes.
class GameObjectPool {
public:
    using Action = std::function<void(engine::SceneObject&)>;

    explicit GameObjectPool(engine::SceneObject* go, Action actionOnGet = nullptr,
                            Action actionOnRelease = nullptr)
        : m_ActionOnGet(std::move(actionOnGet)), m_ActionOnRelease(std::move(actionOnRelease)), m_Go(go) {}

    /// An active copy: the one released last, or a new one, which survives scene loads when asked to.
    engine::SceneObject* Get(bool needDontDestroyOnLoad);
    /// Hides it until the next Get(). One that lies in the pool already is logged and left there.
    void Release(engine::SceneObject* element);

    /// Copies made so far.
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
