#include "client/core/assets/GameObjectPool.h"

#include <algorithm>

#include "client/framework/LoggerUtils.h"

namespace Telvo::Zuzi::QEL::MetaCore {

engine::SceneObject* GameObjectPool::Get(bool survivesSceneLoads) {
    // Take the object that was released last. Skip objects that were destroyed with their scene.
    engine::SceneObject* object = nullptr;
    while (!object && !m_released.empty()) {
        object = m_released.back().Get();
        m_released.pop_back();
    }

    if (!object) {
        object = engine::Instantiate(*m_template);
        if (survivesSceneLoads) object->SurviveSceneLoads();
        ++m_countAll;
    }

    object->SetActive(true);
    if (m_onGet) m_onGet(*object);
    return object;
}

void GameObjectPool::Release(engine::SceneObject* object) {
    // The object may have been destroyed with its scene.
    if (!object) return;
    object->SetActive(false);

    const bool isInPool = std::find(m_released.begin(), m_released.end(), object) != m_released.end();
    if (isInPool) {
        APPFramework::Utility::LoggerUtils::LogError(
            "Internal error. Trying to destroy object that is already released to pool.");
        return;
    }

    if (m_onRelease) m_onRelease(*object);
    m_released.push_back(object);
}

}  // namespace Telvo::Zuzi::QEL::MetaCore
