#include "session/common/FindInScene.h"

#include "engine/scene/Scenes.h"

namespace Hotfix {

engine::Maybe<engine::SceneObject> FindInScene(std::string_view name) {
    // What survives scenes has such names, too.
    const engine::Scene& scene = engine::Scenes::Get().Active();
    for (size_t i = 0; i < scene.RootCount(); ++i) {
        engine::SceneObject& root = scene.Root(i);
        if (root.Name() == name) return &root;
        if (const auto found = root.Find(name)) return found;
    }
    return nullptr;
}

}  // namespace Hotfix
