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

/// What is built into the application, by name. T is the handle of what is kept.
template <typename T>
class ResourcesManager : public IPathLoad, public IGetObject<T> {
public:
    /// Loads anew and replaces what is kept. False with a warning when there is no such thing.
    bool LoadAndAdd(const std::string& name) override {
        T asset = Make(m_path + name);
        if (!asset) {
            engine::LogWarning("未找到“{0}”对应的物体。", name);
            return false;
        }
        m_dic[name] = std::move(asset);
        return true;
    }
    /// Loads what isn't there, or not any more.
    T Get(const std::string& name) override {
        const auto found = m_dic.find(name);
        if (found != m_dic.end() && found->second) return found->second;
        return LoadAndAdd(name) ? m_dic[name] : T();
    }

protected:
    explicit ResourcesManager(std::string path = {}) : m_path(std::move(path)) {}

    virtual T Make(const std::string& path) = 0;

private:
    std::unordered_map<std::string, T> m_dic;
    /// Stands before each name.
    const std::string m_path;
};

/// Templates.
class PrefabResourcesManager : public ResourcesManager<engine::Asset<engine::Template>> {
public:
    static constexpr const char* Folder = "Prefab/";

    PrefabResourcesManager() : ResourcesManager(Folder) {}

private:
    engine::Asset<engine::Template> Make(const std::string& path) override;
};

/// One object in the scene for each template.
class GameObjectResourcesManager : public InnerClassSingleton<GameObjectResourcesManager>,
                                   public ResourcesManager<engine::Ref<engine::SceneObject>> {
    friend InnerClassSingleton;
    GameObjectResourcesManager() : ResourcesManager(PrefabResourcesManager::Folder) {}

    engine::Ref<engine::SceneObject> Make(const std::string& path) override;
};

class SpriteAtlasResourcesManager : public InnerClassSingleton<SpriteAtlasResourcesManager>,
                                    public ResourcesManager<engine::Asset<engine::ui::SpriteAtlas>> {
    friend InnerClassSingleton;
    SpriteAtlasResourcesManager() = default;

    /// A copy, which may be changed.
    engine::Asset<engine::ui::SpriteAtlas> Make(const std::string& path) override;
};

}  // namespace LOM::Ivra
