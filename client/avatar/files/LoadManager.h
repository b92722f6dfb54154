#pragma once

#include <functional>
#include <memory>
#include <string>
#include <unordered_map>

#include "client/avatar/kit/Singletons.h"
#include "engine/base/Asset.h"
#include "engine/scene/Task.h"
#include "engine/ui/Sprite.h"

namespace LOM::Ivra {

/// Knows the name of a file below one of the data folders.
class BaseLoadManager {
public:
    virtual ~BaseLoadManager() = default;

    virtual const std::string& FileName() const { return m_fileName; }
    virtual void SetFileName(const std::string& value) { m_fileName = value; }
    /// False with a warning when there is none.
    bool IsHaveFileName() const;

private:
    std::string m_fileName;
};

/// For downloaded modules: reads the file that is named, on phones from a copy that is made on the first
/// reading and then kept.
class BaseAssetsLoadManager : public BaseLoadManager {
public:
    /// The folder's name, none for the data folder itself.
    explicit BaseAssetsLoadManager(const std::string& folder);

    using BaseLoadManager::FileName;
    void SetFileName(const std::string& value) override;

    virtual engine::Task<> AssetsLoad_OrbixWebRequest(std::string uri);
    virtual engine::Task<> AssetsLoad(std::string uri) { return AssetsLoad_OrbixWebRequest(std::move(uri)); }
    virtual engine::Task<> Load();

protected:
    void Fail(const std::string& error, const std::string& uri);

    /// Where the file is read; empty for a name that leads out of the folder.
    std::string m_uri;
    /// What came last, and whether it was of no use.
    std::string m_bytes;
    bool m_isError = false;

private:
    /// With the slash, if there is one.
    std::string m_folder;
};

/// Keeps what was made of each file under the file's name, also when that was nothing.
template <typename R>
class AssetsLoadManager_DictionaryCache : public BaseAssetsLoadManager {
public:
    using Action = std::function<void(const R&)>;

    using BaseAssetsLoadManager::BaseAssetsLoadManager;

    engine::Task<> Load() override {
        if (!m_resultDic.contains(FileName())) co_await BaseAssetsLoadManager::Load();
    }
    R Get(const std::string& key) const {
        const auto found = m_resultDic.find(key);
        return found == m_resultDic.end() ? R() : found->second;
    }
    virtual engine::Task<> Load(Action action) {
        if (!IsHaveFileName()) co_return;
        co_await Load();
        if (action) action(Get(FileName()));
    }
    /// Also while others load: each waits for its turn.
    virtual engine::Task<> Load(std::string path, Action action = {}) {
        while (!m_turn.expired()) co_await engine::NextFrame();
        const auto turn = std::make_shared<bool>();
        m_turn = turn;
        SetFileName(path);
        co_await Load(std::move(action));
    }

protected:
    std::unordered_map<std::string, R> m_resultDic;

private:
    std::weak_ptr<bool> m_turn;
};

using SpriteAsset = engine::Asset<engine::ui::Sprite>;
using TextureAsset = engine::Asset<engine::Texture>;

class LoadTexture2DManager : public AssetsLoadManager_DictionaryCache<SpriteAsset> {
public:
    using AssetsLoadManager_DictionaryCache::AssetsLoadManager_DictionaryCache;

    engine::Task<> AssetsLoad_OrbixWebRequest(std::string uri) override;

protected:
    std::unordered_map<std::string, TextureAsset> m_texture2Ds;
};

/// The pictures of the folder "Icon" as sprites. One that can't be read is none for the rest of the run.
class LoadSpriteManager : public InnerClassSingleton<LoadSpriteManager>, public LoadTexture2DManager {
public:
    engine::Task<> AssetsLoad_OrbixWebRequest(std::string uri) override;

    // These keep what is there already.

    void AddOnlineSprite(const std::string& path, SpriteAsset sprite);
    void AddOnlineSprite(const std::string& path, TextureAsset texture);

private:
    friend InnerClassSingleton;
    LoadSpriteManager() : LoadTexture2DManager("Icon") {}
};

}  // namespace LOM::Ivra
