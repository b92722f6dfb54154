#pragma once

#include <string>
#include <unordered_map>

#include "client/avatar/kit/Singletons.h"
#include "engine/assets/Resources.h"
#include "engine/base/Log.h"
#include "engine/scene/SceneObject.h"
#include "engine/ui/SpriteAtlas.h"

namespace LOM::Ivra {

class IPathLoad {
public:
    virtual ~IPathLoad() = default;
    virtual bool LoadAndAdd(const std::string& name) = 0;
};

template <typename T>
class IGetObject {
public:
    virtual ~IGetObject() = default;
    virtual T Get(const std::string& name) = 0;
};

/// Loads built-in resources by name and keeps them. `T` is the handle to a resource, like engine::Asset.
template <typename T>
class ResourcesManager : public IPathLoad, public IGetObject<T> {
public:
    /// Loads a resource, even if it has been loaded before, and keeps it for Get(). Logs a warning and
    /// returns false if there is no such resource.
    bool LoadAndAdd(const std::string& name) override {
        T asset = LoadResource(m_path + name);
        if (!asset) {
            engine::LogWarning("未找到“{0}”对应的物体。", name);
            return false;
        }
        m_dic[name] = std::move(asset);
        return true;
    }
    /// Returns a resource. Loads it if it wasn't loaded before or has been destroyed.
    T Get(const std::string& name) override {
        const auto found = m_dic.find(name);
        if (found != m_dic.end() && found->second) return found->second;
        return LoadAndAdd(name) ? m_dic[name] : T();
    }

protected:
    explicit ResourcesManager(std::string path = {}) : m_path(std::move(path)) {}

    virtual T LoadResource(const std::string& path) = 0;

private:
    std::unordered_map<std::string, T> m_dic;
    /// Text that is put before each name to get the resource's path.
    const std::string m_path;
};

/// Loads built-in templates.
class PrefabResourcesManager : public ResourcesManager<engine::Asset<engine::Template>> {
public:
    static constexpr const char* Folder = "Prefab/";

    PrefabResourcesManager() : ResourcesManager(Folder) {}

private:
    engine::Asset<engine::Template> LoadResource(const std::string& path) override;
};

/// One scene object for each built-in template. Get() creates the object on the first call, and returns the
/// same object on later calls.
class GameObjectResourcesManager : public InnerClassSingleton<GameObjectResourcesManager>,
                                   public ResourcesManager<engine::Ref<engine::SceneObject>> {
    friend InnerClassSingleton;
    GameObjectResourcesManager() : ResourcesManager(PrefabResourcesManager::Folder) {}

    engine::Ref<engine::SceneObject> LoadResource(const std::string& path) override;
};

class SpriteAtlasResourcesManager : public InnerClassSingleton<SpriteAtlasResourcesManager>,
                                    public ResourcesManager<engine::Asset<engine::ui::SpriteAtlas>> {
    friend InnerClassSingleton;
    SpriteAtlasResourcesManager() = default;

    /// Returns a copy of the atlas, so that callers may change it.
    engine::Asset<engine::ui::SpriteAtlas> LoadResource(const std::string& path) override;
};

}  // namespace LOM::Ivra
