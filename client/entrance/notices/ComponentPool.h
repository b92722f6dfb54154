#pragma once

#include <algorithm>
#include <vector>

#include "engine/scene/Scenes.h"

namespace Telvo::Zuzi::QEL::Notice {

/// Copies of a template that are used again and again. Released ones wait hidden below an object of the
/// pool's, which goes with it.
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

    /// As the last child of the pool's parent.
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
        // In the order in which they were shown, so that each gets a text of its kind again.
        while (!enableList.empty()) {
            if (enableList.back())
                Release(*enableList.back());
            else
                enableList.pop_back();
        }
    }
    const std::vector<engine::Ref<T>>& InUse() const { return enableList; }

private:
    engine::Ref<T> objSelf;
    engine::Ref<engine::SceneObject> parent;
    std::vector<engine::Ref<T>> enableList, disableList;
    engine::Ref<engine::SceneObject> poolTrans;
};

}  // namespace Telvo::Zuzi::QEL::Notice
