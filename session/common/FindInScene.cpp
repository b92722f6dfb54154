#include "session/common/FindInScene.h"

#include "engine/scene/Scenes.h"

namespace Hotfix {

engine::Maybe<engine::SceneObject> FindInScene(std::string_view name) {
    // Search only the active scene: objects that survive scene loads may have the same names.
    const engine::Scene& scene = engine::Scenes::Get().ActiveScene();
    for (size_t i = 0; i < scene.RootCount(); ++i) {
        engine::SceneObject& root = scene.Root(i);
        if (root.Name() == name) return &root;
        if (const auto found = root.Find(name)) return found;
    }
    return nullptr;
}

}  // namespace Hotfix
