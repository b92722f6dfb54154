#include "client/core/assets/GameObjectPool.h"

#include <algorithm>

#include "client/framework/LoggerUtils.h"

namespace Telvo::Zuzi::QEL::MetaCore {

engine::SceneObject* GameObjectPool::Get(bool needDontDestroyOnLoad) {
    engine::SceneObject* object = nullptr;
    while (!object && !m_Stack.empty()) {
        object = m_Stack.back().Get();
        m_Stack.pop_back();
    }
    if (!object) {
        object = engine::Instantiate(*m_Go);
        if (needDontDestroyOnLoad) object->SurviveSceneLoads();
        ++m_countAll;
    }
    object->SetActive(true);
    if (m_ActionOnGet) m_ActionOnGet(*object);
    return object;
}

void GameObjectPool::Release(engine::SceneObject* element) {
    // The object may have been destroyed with its scene.
    if (!element) return;
    element->SetActive(false);
    if (std::find(m_Stack.rbegin(), m_Stack.rend(), element) != m_Stack.rend()) {
        APPFramework::Utility::LoggerUtils::LogError(
            "Internal error. Trying to destroy object that is already released to pool.");
        return;
    }
    if (m_ActionOnRelease) m_ActionOnRelease(*element);
    m_Stack.push_back(element);
}

}  // namespace Telvo::Zuzi::QEL::MetaCore
