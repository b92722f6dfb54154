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

/// Base class for loaders. Holds the name of the file to load, relative to the loader's folder.
class BaseLoadManager {
public:
    virtual ~BaseLoadManager() = default;

    virtual const std::string& FileName() const { return m_fileName; }
    virtual void SetFileName(const std::string& value) { m_fileName = value; }
    /// Returns true if a file name is set, else logs a warning and returns false.
    bool IsHaveFileName() const;

private:
    std::string m_fileName;
};

/// Reads a file as bytes. Downloaded modules use this class. On phones, the first read saves a copy of the
/// file, which later reads use.
class BaseAssetsLoadManager : public BaseLoadManager {
public:
    /// `folder`: the loader's folder, relative to the folder of all shipped files. Can be empty.
    explicit BaseAssetsLoadManager(const std::string& folder);

    using BaseLoadManager::FileName;
    void SetFileName(const std::string& value) override;

    /// Reads the file at `uri` into `m_bytes`. If that fails, sets `m_isError`.
    virtual engine::Task<> AssetsLoad_OrbixWebRequest(std::string uri);
    virtual engine::Task<> AssetsLoad(std::string uri) { return AssetsLoad_OrbixWebRequest(std::move(uri)); }
    /// Reads the file whose name SetFileName() has set.
    virtual engine::Task<> Load();

protected:
    void OnLoadFailed(const std::string& error, const std::string& uri);

    /// Address or path of the file. Empty if the file's name leads out of the folder.
    std::string m_uri;
    /// `m_bytes`: content of the last file. `m_isError`: true if the last file couldn't be read or decoded.
    std::string m_bytes;
    bool m_isError = false;

private:
    /// Name of the folder with a slash at the end, or empty.
    std::string m_folder;
};

/// A loader that caches its results by file name. Derived classes store the results in `m_resultDic`, even
/// null ones, so a file that couldn't be loaded isn't read again.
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
    /// Loads `path` and passes the result to `action`. If another load is running, waits for it first.
    virtual engine::Task<> Load(std::string path, Action action = {}) {
        while (!m_runningLoad.expired()) co_await engine::NextFrame();
        // This object lives until the task ends, so other loads wait until then.
        const auto thisLoad = std::make_shared<bool>();
        m_runningLoad = thisLoad;

        SetFileName(path);
        co_await Load(std::move(action));
    }

protected:
    std::unordered_map<std::string, R> m_resultDic;

private:
    /// Expires when the load that is running has ended. The value that it points to has no meaning.
    std::weak_ptr<bool> m_runningLoad;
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

/// Loads images from the folder "Icon" as sprites. An image that can't be loaded stays null until the process
/// ends.
class LoadSpriteManager : public InnerClassSingleton<LoadSpriteManager>, public LoadTexture2DManager {
public:
    engine::Task<> AssetsLoad_OrbixWebRequest(std::string uri) override;

    // The next two functions add a sprite to the cache. They do nothing if the cache already has a result for
    // `path`, even a null one.

    void AddOnlineSprite(const std::string& path, SpriteAsset sprite);
    void AddOnlineSprite(const std::string& path, TextureAsset texture);

private:
    friend InnerClassSingleton;
    LoadSpriteManager() : LoadTexture2DManager("Icon") {}
};

}  // namespace LOM::Ivra
