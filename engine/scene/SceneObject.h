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

/// A named object in a scene. It has a place in the hierarchy, a transform, and components for everything
/// else.
///
/// Created by Create() or Instantiate(), destroyed by Destroy(). To keep an object, store a Ref<SceneObject>.
class SceneObject final : public Object {
public:
    /// Creates an object below `parent`, at the parent's position; without a parent, at the root of the
    /// active scene. With `rectangle`, the object has a RectangleTransform, as everything on a canvas does.
    static SceneObject* Create(std::string name, SceneObject* parent = nullptr, bool rectangle = false);
    /// Sets the type of transform that objects on a canvas get. Called by the UI toolkit when it starts.
    static void SetRectangleType(const ComponentType& type);
    static const ComponentType& RectangleType();

    const std::string& Name() const { return m_name; }
    void SetName(std::string name);
    /// Returns the layer's number, from 0 to 31. Layers.h has the names.
    int Layer() const { return m_layer; }
    void SetLayer(int layer);
    const std::string& Tag() const { return m_tag; }
    void SetTag(std::string tag) { m_tag = std::move(tag); }

    /// Returns whether the object itself is switched on. The state of its parents doesn't matter.
    bool Active() const { return m_active; }
    /// Returns whether the object and all its parents are active in a loaded scene. False in templates.
    bool ActiveInHierarchy() const { return m_activeInHierarchy; }
    /// Switches the object itself on or off. Callbacks that this causes, such as OnEnabled(), run before this
    /// returns.
    void SetActive(bool active);

    engine::Transform& Transform() const { return *m_transform; }

    // --- Hierarchy

    SceneObject* Parent() const;
    /// Moves the object below `parent`. Null makes it a root of its scene, or of the active scene if it's
    /// part of a template or survives scene loads. Does nothing if `parent` is its parent already. With
    /// `keepWorld` the object keeps its place in the world, otherwise its place relative to the parent.
    void SetParent(SceneObject* parent, bool keepWorld = true);
    size_t ChildCount() const;
    SceneObject& Child(size_t index) const;
    size_t SiblingIndex() const;
    /// Moves the object among its siblings. An index past the end makes it the last one.
    void SetSiblingIndex(size_t index);
    /// Finds a child by name, or an object further below by a path such as "a/b/c". Also finds inactive
    /// objects. Returns null if there is none.
    Maybe<SceneObject> Find(std::string_view path) const;
    /// Returns whether this object is `ancestor` or somewhere below it.
    bool IsWithin(const SceneObject& ancestor) const;

    /// Returns the scene that the object belongs to, or null if it is part of a template.
    engine::Scene* Scene() const { return m_scene; }
    bool InLoadedScene() const { return m_scene != nullptr; }
    /// Keeps the object when another scene is loaded: moves its root, with everything below, to
    /// Scenes::PersistentScene().
    void SurviveSceneLoads();
    bool SurvivesSceneLoads() const;

    // --- Components. T may be a class, a base class or an interface

    /// Adds a component. If the object is active, OnCreated() and OnEnabled() run before this returns.
    template <typename T>
    Maybe<T> AddComponent() {
        return static_cast<T*>(AddComponent(ComponentType::Of<T>()).Get());
    }
    /// Adds a component of a type that is known only at run time. Returns null if the object is being
    /// destroyed, or if the type is abstract, which is logged as an error.
    Maybe<Component> AddComponent(const ComponentType& type);

    /// Returns the first component that is a T, in the order in which they were added, or null.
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
    /// The next two functions search this object and all objects below it, parents before children. They skip
    /// inactive objects unless `withInactive` is true.
    template <typename T>
    Maybe<T> GetComponentBelow(bool withInactive = false) const;
    template <typename T>
    std::vector<T*> GetComponentsBelow(bool withInactive = false) const;
    /// Returns the nearest T on this object or above it, or null.
    template <typename T>
    Maybe<T> GetComponentAbove() const {
        for (const SceneObject* object = this; object; object = object->Parent()) {
            if (const auto found = object->GetComponent<T>()) return found;
        }
        return nullptr;
    }
    const std::vector<Component*>& Components() const { return m_components; }

    /// Destroys the object with its components and all objects below it. The components' last callbacks,
    /// OnDisabled() and OnDestroyed(), run before this returns. After that, every Ref to one of them is null.
    void Destroy();

    /// Calls `visit` for this object and all objects below it, parents first. Skips inactive objects, with
    /// everything below them, unless `withInactive` is true.
    template <typename Visit>
    void Walk(bool withInactive, Visit&& visit) const;

private:
    friend class Component;
    friend class Lifecycle;
    friend class Scenes;
    friend class SceneTree;

    explicit SceneObject(std::string name) : m_name(std::move(name)) {}
    ~SceneObject() override;

    /// Returns the component as a T, or null if it isn't one.
    template <typename T>
    static T* As(Component* component) {
        // Compare the exact class first, which is faster than a dynamic_cast.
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

    /// Returns whether searches that skip inactive objects visit this one. In templates, no object is active
    /// in the hierarchy, so only the object's own state counts there.
    bool CountsAsActive() const { return m_scene ? m_activeInHierarchy : m_active; }
    bool CanMoveBelow(const SceneObject* parent) const;
    TransformList* Siblings() const;

    std::string m_name, m_tag;
    engine::Transform* m_transform = nullptr;
    engine::Scene* m_scene = nullptr;
    std::vector<Component*> m_components;
    int m_layer = 0;
    bool m_active = true;
    bool m_activeInHierarchy = false;
    /// Whether the object's destruction has begun.
    bool m_dying = false;
    /// Whether a component is a Listener.
    bool m_hasListeners = false;
    /// `survives` in scene data: whether Scenes::Open() puts this root into PersistentScene().
    bool m_survivesSceneLoads = false;
};

/// Copies an object and all objects below it. The source may be a template or part of a scene. The copy keeps
/// its local position and goes below `parent`, or to the root of the active scene if that is null.
///
/// Copies settings and event bindings, but no handlers that code has added, no tasks and no tweens.
/// References between the copied objects point to the copies. If the copy is active, the first callbacks of
/// its components, such as OnCreated(), run before this returns.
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
    if (!withInactive && !CountsAsActive()) return;
    // Searches don't change the object, but callers may change what they find.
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
    if (!withInactive && !CountsAsActive()) return nullptr;
    if (const auto found = GetComponent<T>()) return found;
    for (size_t i = 0; i < ChildCount(); ++i) {
        if (const auto found = Child(i).GetComponentBelow<T>(withInactive)) return found;
    }
    return nullptr;
}

}  // namespace engine
