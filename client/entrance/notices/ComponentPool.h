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
    /// Creates a pool for copies of `source` and its object. While a copy is in use, it's a child of
    /// `parent`.
    ComponentPool(T& source, engine::SceneObject& parent)
        : m_template(&source),
          parent(&parent),
          m_storage(engine::SceneObject::Create("gameobjPool", &parent)) {
        // This hides the unused copies, which are below this object.
        m_storage->SetActive(false);
    }
    ComponentPool(const ComponentPool&) = delete;
    ComponentPool& operator=(const ComponentPool&) = delete;
    ~ComponentPool() {
        if (m_storage) m_storage->Destroy();
    }

    /// Shows a copy as the last child of the pool's parent object, and returns it. Creates a new copy only if
    /// there is no unused one. `needResetScale`: whether to set the copy's scale to 1.
    T& Spawn(bool needResetScale) {
        // Unused copies may have been destroyed meanwhile, so search for one that still exists.
        engine::Ref<T> view;
        while (!view && !m_unused.empty()) {
            view = m_unused.back();
            m_unused.pop_back();
        }
        if (!view)
            view =
                engine::Instantiate(m_template->Owner(), m_storage.Get())->template GetComponent<T>().Get();

        engine::SceneObject& object = view->Owner();
        object.SetActive(true);
        object.SetParent(parent.Get());
        // SetParent() has kept the copy's old place in the world. Reset it; then the parent's layout moves
        // the copy to its new place.
        object.Transform().SetLocalPosition(engine::Vector3::One());
        if (needResetScale) object.Transform().SetLocalScale(engine::Vector3::One());
        m_used.push_back(view);
        return *view;
    }
    /// Hides a copy that is no longer needed, so that Spawn() can use it again.
    void Release(T& view) {
        view.Owner().SetActive(false);
        std::erase(m_used, engine::Ref<T>(&view));
        m_unused.emplace_back(&view);
        view.Owner().SetParent(m_storage.Get());
    }
    void ReleaseAll() {
        // Release() removes the copy from `m_used`. Begin with the last copy, because Spawn() then returns
        // them in their old order: if the same texts are shown again, each copy already has its text.
        while (!m_used.empty()) {
            if (m_used.back())
                Release(*m_used.back());
            else
                m_used.pop_back();
        }
    }
    const std::vector<engine::Ref<T>>& ActiveComponents() const { return m_used; }

private:
    /// The template.
    engine::Ref<T> m_template;
    /// The parent of the copies that are in use.
    engine::Ref<engine::SceneObject> parent;
    /// The copies that are in use, and the unused ones.
    std::vector<engine::Ref<T>> m_used, m_unused;
    /// The hidden parent of the unused copies.
    engine::Ref<engine::SceneObject> m_storage;
};

}  // namespace Telvo::Zuzi::QEL::Notice
