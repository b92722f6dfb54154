#include "engine/scene/Scenes.h"

#include "engine/base/Log.h"
#include "engine/scene/Application.h"
#include "engine/scene/Lifecycle.h"
#include "engine/scene/SceneTree.h"

namespace engine {

Scenes::Scenes() {
    // The first scene holds the objects that survive scene loads. The second one is active until a scene is
    // opened.
    m_scenes.push_back(std::make_unique<Scene>("Kept"));
    m_scenes.push_back(std::make_unique<Scene>(""));
    m_persistent = m_scenes[0].get();
    m_active = m_scenes[1].get();
}

Scenes::~Scenes() = default;

Scenes& Scenes::Get() { return Application::Get().GetScenes(); }

Scene& Scenes::Open(const std::string& name, const JsonData& data, SceneMode mode) {
    Template content(data, name);
    return Open(name, content, mode);
}

/// Closes all scenes except PersistentScene(), and destroys their objects.
void Scenes::CloseScenes() {
    constexpr size_t FirstToClose = 1;  // PersistentScene() has the index 0
    size_t i = FirstToClose;
    while (i < m_scenes.size()) {
        const bool isEmpty = m_scenes[i]->RootCount() == 0;
        if (isEmpty) {
            ++i;
            continue;
        }

        SceneObject& root = m_scenes[i]->Root(0);
        root.Destroy();
        // Destroy() does nothing if the root is being destroyed already, and one of its callbacks has opened
        // a scene. The root's scene is freed below, so move the root to PersistentScene().
        if (root.Alive()) root.SurviveSceneLoads();
        // Callbacks may have added objects or opened scenes, so start again.
        i = FirstToClose;
    }
    m_scenes.resize(FirstToClose);
}

Scene& Scenes::Open(const std::string& name, Template& content, SceneMode mode) {
    if (mode == SceneMode::Single) CloseScenes();

    m_scenes.push_back(std::make_unique<Scene>(name));
    Scene& scene = *m_scenes.back();
    if (mode == SceneMode::Single) m_active = &scene;

    // Add all roots to their scenes before the first callback runs, so that the objects can find each other.
    std::vector<SceneObject*> roots;
    while (content.Root().ChildCount() > 0) {
        SceneObject& root = content.Root().Child(0);
        SceneTree::Detach(root);
        SceneTree::LinkToParent(root, /*parent=*/nullptr, root.m_survivesSceneLoads ? m_persistent : &scene);
        roots.push_back(&root);
    }
    Application::Get().GetLifecycle().Activate(roots);
    return scene;
}

Maybe<SceneObject> Scenes::Find(std::string_view path) const {
    const size_t slash = path.find('/');
    const bool isPath = slash != std::string_view::npos;
    const std::string_view firstName = path.substr(0, slash);

    SceneObject* found = nullptr;
    Walk(/*withInactive=*/false, [&](SceneObject& object) {
        if (found || object.Name() != firstName) return;
        SceneObject* candidate = isPath ? object.Find(path.substr(slash + 1)).Get() : &object;
        // SceneObject::Find() also finds inactive objects.
        if (candidate && candidate->ActiveInHierarchy()) found = candidate;
    });
    return found;
}

void Scenes::DestroyAll() {
    for (size_t i = m_scenes.size(); i-- > 0;) {
        if (m_scenes[i]->RootCount() == 0) continue;
        m_scenes[i]->Root(0).Destroy();
        // Callbacks may have added objects to scenes that were already empty, so start again.
        i = m_scenes.size();
    }
}

Template::Template(const JsonData& data, const std::string& file) : m_root(SceneTree::Build(data, file)) {}

Template::~Template() { SceneTree::Free(*m_root); }

}  // namespace engine
