#pragma once

#include <algorithm>
#include <vector>

#include "engine/scene/Scenes.h"

namespace Telvo::Zuzi::QEL::Notice {

/// Creates copies of a template object, and reuses those that are no longer needed. Unused copies are kept
/// below a hidden object, which is destroyed with the pool.
template <typename T>
class ComponentPool {
public:
    ComponentPool(T& source, engine::SceneObject& parent)
        : objSelf(&source), parent(&parent), poolTrans(engine::SceneObject::Create("gameobjPool", &parent)) {
        poolTrans->SetActive(false);
    }
    ComponentPool(const ComponentPool&) = delete;
    ComponentPool& operator=(const ComponentPool&) = delete;
    ~ComponentPool() {
        if (poolTrans) poolTrans->Destroy();
    }

    /// Shows a copy as the last child of the pool's parent object, and returns it. Creates a new copy only if
    /// there is no unused one.
    T& Spawn(bool needResetScale) {
        engine::Ref<T> view;
        while (!view && !disableList.empty()) {
            view = disableList.back();
            disableList.pop_back();
        }
        if (!view)
            view = engine::Instantiate(objSelf->Owner(), poolTrans.Get())->template GetComponent<T>().Get();
        engine::SceneObject& object = view->Owner();
        object.SetActive(true);
        object.SetParent(parent.Get());
        object.Transform().SetLocalPosition(engine::Vector3::One());
        if (needResetScale) object.Transform().SetLocalScale(engine::Vector3::One());
        enableList.push_back(view);
        return *view;
    }
    void Release(T& view) {
        view.Owner().SetActive(false);
        std::erase(enableList, engine::Ref<T>(&view));
        disableList.emplace_back(&view);
        view.Owner().SetParent(poolTrans.Get());
    }
    void ReleaseAll() {
        // Release the copies in reverse order. Spawn() then returns them in the same order as last time. If
        // the same texts are shown again, each copy already has its text.
        while (!enableList.empty()) {
            if (enableList.back())
                Release(*enableList.back());
            else
                enableList.pop_back();
        }
    }
    const std::vector<engine::Ref<T>>& ActiveComponents() const { return enableList; }

private:
    engine::Ref<T> objSelf;
    engine::Ref<engine::SceneObject> parent;
    std::vector<engine::Ref<T>> enableList, disableList;
    engine::Ref<engine::SceneObject> poolTrans;
};

}  // namespace Telvo::Zuzi::QEL::Notice
