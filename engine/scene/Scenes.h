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
    friend class SceneTree;

    std::string m_name;
    TransformList m_roots;
};

class Template;

enum class SceneMode {
    /// Destroys all objects except those that survive scene loads (see SceneObject::SurviveSceneLoads()). The
    /// new scene becomes the active one.
    Single,
    /// Keeps all objects, and doesn't change the active scene.
    Additive
};

/// All loaded scenes. New objects belong to the active scene.
class Scenes {
public:
    Scenes();
    ~Scenes();

    static Scenes& Get();

    /// Builds a scene from data and opens it. The data is one object, in the same form as a template; its
    /// children become the root objects of the scene. With "template":{"asset":"Models/Bench.glb"}, an object
    /// begins as a copy of that template, and its own components and children are added.
    ///
    /// Builds all objects and sets all their fields first, then runs the callbacks. Logs and skips damaged
    /// parts of the data. To load a scene by name, use LoadScene() in engine/assets/Content.h.
    Scene& Open(const std::string& name, const JsonData& data, SceneMode mode);
    /// Opens a scene with objects that are already built: moves all objects below the root of `content` into
    /// the scene.
    Scene& Open(const std::string& name, Template& content, SceneMode mode);

    Scene& ActiveScene() const { return *m_active; }
    const std::vector<std::unique_ptr<Scene>>& LoadedScenes() const { return m_scenes; }
    /// Returns the scene that holds the objects that survive scene loads.
    Scene& PersistentScene() const { return *m_persistent; }

    /// Calls `visit` for all objects of all loaded scenes, parents first, in the order of scenes and roots.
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
    /// Returns the first component that FindAll() would find, or null.
    template <typename T>
    Maybe<T> FindFirst(bool withInactive = false) const {
        const std::vector<T*> all = FindAll<T>(withInactive);
        return all.empty() ? nullptr : all.front();
    }
    /// Finds an active object by name, or by a path such as "Canvas/Title" that begins at any active object.
    /// Returns null if there is none.
    Maybe<SceneObject> Find(std::string_view path) const;

    void DestroyAll();

private:
    void CloseScenes();

    /// The first one is PersistentScene().
    std::vector<std::unique_ptr<Scene>> m_scenes;
    Scene* m_active;
    Scene* m_persistent;
};

/// A loaded template: objects outside all scenes, for Instantiate() to copy. Its components get no callbacks.
/// Code may read, change and extend the template; later copies include the changes.
class Template {
public:
    /// Builds a template from data. Throws a JsonError if the data isn't a JSON object; logs and skips
    /// smaller errors. `file` is the data's name in log lines.
    explicit Template(const JsonData& data, const std::string& file);
    /// Takes ownership of `root` and all objects below it. They must have been built outside all scenes.
    explicit Template(SceneObject& root) : m_root(&root) {}
    ~Template();
    Template(const Template&) = delete;
    Template& operator=(const Template&) = delete;

    SceneObject& Root() const { return *m_root; }

private:
    SceneObject* m_root;
};

}  // namespace engine
