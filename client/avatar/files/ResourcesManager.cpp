#include "client/avatar/files/ResourcesManager.h"

#include "engine/scene/Scenes.h"

namespace LOM::Ivra {

engine::Asset<engine::Template> PrefabResourcesManager::LoadResource(const std::string& path) {
    return engine::Resources::Load<engine::Template>(path);
}

engine::Ref<engine::SceneObject> GameObjectResourcesManager::LoadResource(const std::string& path) {
    const auto source = engine::Resources::Load<engine::Template>(path);
    return source ? engine::Instantiate(source->Root()) : nullptr;
}

engine::Asset<engine::ui::SpriteAtlas> SpriteAtlasResourcesManager::LoadResource(const std::string& path) {
    const auto atlas = engine::Resources::Load<engine::ui::SpriteAtlas>(path);
    return atlas ? engine::Asset<engine::ui::SpriteAtlas>::Make(*atlas) : nullptr;
}

}  // namespace LOM::Ivra
