#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "engine/base/Asset.h"
#include "engine/base/JsonData.h"
#include "engine/scene/SceneObject.h"

namespace engine {

/// A loaded scene: a name and its root objects, in order.
class Scene {
public:
    explicit Scene(std::string name) : m_name(std::move(name)) {}

    const std::string& Name() const { return m_name; }
    size_t RootCount() const { return m_roots.Count(); }
    SceneObject& Root(size_t index) const { return m_roots.At(index)->Owner(); }

private:
    friend class Lifecycle;
    friend class SceneObject;
    friend class Tree;

    std::string m_name;
    TransformList m_roots;
};

class Template;

enum class SceneMode {
    /// Destroys every root that isn't marked to survive.
    Single,
    /// Keeps all; the active scene stays the active one.
    Additive
};

/// The loaded scenes. New objects belong to the active one.
class Scenes {
public:
    Scenes();
    ~Scenes();

    static Scenes& Get();

    /// Builds a scene from its data, the children of one object in the form that templates have. An object
    /// may say "template":{"asset":"Models/Bench.glb"}: then it begins as a copy of that template, and its
    /// own components and children are added.
    ///
    /// Builds it whole: all objects with all fields first, then the callbacks. Damage in the
    /// data is logged and skipped. Code that loads by name goes through Content (engine/assets), which finds
    /// the data.
    Scene& Open(const std::string& name, const JsonData& data, SceneMode mode);
    /// The same with objects that were built before; takes them out of the template.
    Scene& Open(const std::string& name, Template& content, SceneMode mode);

    Scene& Active() const { return *m_active; }
    const std::vector<std::unique_ptr<Scene>>& Loaded() const { return m_scenes; }
    /// Holds what survives scene loads.
    Scene& Kept() const { return *m_kept; }

    /// Visits all objects of all loaded scenes, parents first, in the order of scenes and roots.
    template <typename Visit>
    void Walk(bool withInactive, Visit&& visit) const {
        for (const auto& scene : m_scenes) {
            for (size_t i = 0; i < scene->RootCount(); ++i) scene->Root(i).Walk(withInactive, visit);
        }
    }
    template <typename T>
    std::vector<T*> FindAll(bool withInactive = false) const {
        std::vector<T*> found;
        Walk(withInactive, [&](SceneObject& object) {
            for (T* component : object.GetComponents<T>()) found.push_back(component);
        });
        return found;
    }
    /// The first in the order of FindAll; none when there is none.
    template <typename T>
    Maybe<T> FindFirst(bool withInactive = false) const {
        const std::vector<T*> all = FindAll<T>(withInactive);
        return all.empty() ? nullptr : all.front();
    }
    /// An active object by name or by path from a root, "Canvas/Title".
    Maybe<SceneObject> Find(std::string_view path) const;

    void DestroyAll();

private:
    std::vector<std::unique_ptr<Scene>> m_scenes;
    Scene* m_active;
    Scene* m_kept;
};

/// A loaded template: a live tree outside every scene. Its components get no callbacks, but code may read,
/// change and extend it, and later copies show that.
class Template {
public:
    /// Throws a JsonError when the data isn't an object; lesser damage is logged and skipped.
    explicit Template(const JsonData& data, const std::string& file);
    /// Takes a branch that was built outside every scene.
    explicit Template(SceneObject& root) : m_root(&root) {}
    ~Template();
    Template(const Template&) = delete;
    Template& operator=(const Template&) = delete;

    SceneObject& Root() const { return *m_root; }

private:
    SceneObject* m_root;
};

}  // namespace engine
