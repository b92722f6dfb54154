#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <typeinfo>
#include <vector>

#include "engine/base/Object.h"
#include "engine/scene/Component.h"
#include "engine/scene/ComponentType.h"

namespace engine {

class Scene;
class Transform;
class TransformList;

/// A named thing in a scene: a place in the hierarchy, a transform, and the components that make it what it
/// is.
///
/// Made by Create() or Instantiate(), ended by Destroy(). Whatever keeps one keeps a Ref<SceneObject>.
class SceneObject final : public Object {
public:
    /// At the root of the active scene, or below `parent` in local placement. With `rectangle` it has a
    /// RectangleTransform, as everything on a canvas does.
    static SceneObject* Create(std::string name, SceneObject* parent = nullptr, bool rectangle = false);
    /// The transform of objects on a canvas; the UI toolkit sets it when it starts.
    static void SetRectangleType(const ComponentType& type);
    static const ComponentType& RectangleType();

    const std::string& Name() const { return m_name; }
    void SetName(std::string name);
    /// 0 to 31; see Layers.h for the names.
    int Layer() const { return m_layer; }
    void SetLayer(int layer);
    const std::string& Tag() const { return m_tag; }
    void SetTag(std::string tag) { m_tag = std::move(tag); }

    /// The object's own flag.
    bool Active() const { return m_active; }
    /// Own flag and those of all parents, in a loaded scene. Templates are never active.
    bool ActiveInHierarchy() const { return m_activeInHierarchy; }
    /// Runs the callbacks that follow from it inside the call.
    void SetActive(bool active);

    engine::Transform& Transform() const { return *m_transform; }

    // --- Hierarchy

    SceneObject* Parent() const;
    /// None moves it to the root of the active scene. Keeps the place in the world, or the local placement.
    void SetParent(SceneObject* parent, bool keepWorld = true);
    size_t ChildCount() const;
    SceneObject& Child(size_t index) const;
    size_t SiblingIndex() const;
    /// Positions past the end mean last.
    void SetSiblingIndex(size_t index);
    /// Below this object: a direct child's name or a path "a/b/c"; inactive ones count. None when absent.
    Maybe<SceneObject> Find(std::string_view path) const;
    /// True for the object itself too.
    bool IsWithin(const SceneObject& ancestor) const;

    /// The scene it belongs to; none for what is part of a template.
    engine::Scene* Scene() const { return m_scene; }
    bool InLoadedScene() const { return m_scene != nullptr; }
    /// Moves a root out of its scene, so that loading another one leaves it alone. A child is taken along
    /// with its root.
    void SurviveSceneLoads();
    bool SurvivesSceneLoads() const;

    // --- Components; a T may be a class, a base class or an interface

    /// On an active object the creation and enable callbacks run inside the call.
    template <typename T>
    Maybe<T> AddComponent() {
        return static_cast<T*>(AddComponent(ComponentType::Of<T>()).Get());
    }
    /// None, with a log line, when the type can't be made.
    Maybe<Component> AddComponent(const ComponentType& type);

    /// The first in the order added; none when there is none.
    template <typename T>
    Maybe<T> GetComponent() const {
        for (Component* component : m_components) {
            if (T* found = As<T>(component)) return found;
        }
        return nullptr;
    }
    template <typename T>
    Maybe<T> GetOrAddComponent() {
        const auto found = GetComponent<T>();
        return found ? found : AddComponent<T>();
    }
    template <typename T>
    std::vector<T*> GetComponents() const {
        std::vector<T*> found;
        Collect(found);
        return found;
    }
    /// On this object or below it, parents before children.
    template <typename T>
    Maybe<T> GetComponentBelow(bool withInactive = false) const;
    template <typename T>
    std::vector<T*> GetComponentsBelow(bool withInactive = false) const;
    /// On this object or above it, nearest first.
    template <typename T>
    Maybe<T> GetComponentAbove() const {
        for (const SceneObject* object = this; object; object = object->Parent()) {
            if (const auto found = object->GetComponent<T>()) return found;
        }
        return nullptr;
    }
    const std::vector<Component*>& Components() const { return m_components; }

    /// Takes children and components along. Their callbacks run inside the call, and when it returns every
    /// reference to them reads none.
    void Destroy();

    /// Visits this object and all below it, parents first. A hidden object's branch is left out unless asked
    /// for.
    template <typename Visit>
    void Walk(bool withInactive, Visit&& visit) const;

private:
    friend class Component;
    friend class Lifecycle;
    friend class Scenes;
    friend class Tree;

    explicit SceneObject(std::string name) : m_name(std::move(name)) {}
    ~SceneObject() override;

    template <typename T>
    static T* As(Component* component) {
        if constexpr (std::is_base_of_v<Component, T>) {
            if (typeid(*component) == typeid(T)) return static_cast<T*>(component);
        }
        return dynamic_cast<T*>(component);
    }
    template <typename T>
    void Collect(std::vector<T*>& found) const {
        for (Component* component : m_components) {
            if (T* match = As<T>(component)) found.push_back(match);
        }
    }

    /// The list that it stands in; none at the root of a template.
    TransformList* Siblings() const;

    std::string m_name, m_tag;
    engine::Transform* m_transform = nullptr;
    engine::Scene* m_scene = nullptr;
    std::vector<Component*> m_components;
    int m_layer = 0;
    bool m_active = true;
    bool m_activeInHierarchy = false;
    bool m_dying = false;
    bool m_hasListeners = false;  // see Listener
    bool m_survives = false;      // as scene data say it; counts when the scene opens
};

/// A copy of an object and all below it, from a template or from a scene, under `parent` in local placement.
///
/// Copies settings and event bindings, points inner references at the copies, and copies no run-time
/// callback, task or tween. The callbacks of active objects run inside the call.
SceneObject* Instantiate(const SceneObject& source, SceneObject* parent = nullptr);

}  // namespace engine

#include "engine/scene/Transform.h"

namespace engine {

template <typename T>
Maybe<T> Component::GetComponent() const {
    return m_owner->GetComponent<T>();
}

inline engine::Transform& Component::Transform() const { return m_owner->Transform(); }

template <typename Visit>
void SceneObject::Walk(bool withInactive, Visit&& visit) const {
    if (!withInactive && !(m_scene ? m_activeInHierarchy : m_active)) return;
    visit(const_cast<SceneObject&>(*this));
    for (size_t i = 0; i < ChildCount(); ++i) Child(i).Walk(withInactive, visit);
}

template <typename T>
std::vector<T*> SceneObject::GetComponentsBelow(bool withInactive) const {
    std::vector<T*> found;
    Walk(withInactive, [&](SceneObject& object) { object.Collect(found); });
    return found;
}

template <typename T>
Maybe<T> SceneObject::GetComponentBelow(bool withInactive) const {
    if (!withInactive && !(m_scene ? m_activeInHierarchy : m_active)) return nullptr;
    if (const auto found = GetComponent<T>()) return found;
    for (size_t i = 0; i < ChildCount(); ++i) {
        if (const auto found = Child(i).GetComponentBelow<T>(withInactive)) return found;
    }
    return nullptr;
}

}  // namespace engine
