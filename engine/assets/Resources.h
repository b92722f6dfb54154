#pragma once

#include <any>
#include <string>
#include <typeindex>
#include <vector>

#include "engine/assets/LoadRequest.h"
#include "engine/base/Asset.h"

namespace engine {

/// Loads small assets that are shipped with the application. They are available before the catalogs are read,
/// so the windows at start can use them.
///
///     const Asset<Template> panel = Resources::Load<Template>("mobile/UI/LoadingPanel");
///
/// Paths have no suffix. The same path can lead to different assets in different build profiles; see
/// content/README.md.
class Resources {
public:
    /// Loads an asset and blocks until it's there. Returns null if there is no asset of this type at `path`,
    /// or if it's damaged, which is logged.
    template <typename T>
    static Asset<T> Load(const std::string& path) {
        const std::any asset = Find(path, typeid(T));
        return asset.has_value() ? std::any_cast<Asset<T>>(asset) : Asset<T>();
    }
    /// Loads an asset in the background. Completes in a later frame, as requests to a catalog do.
    template <typename T>
    static std::shared_ptr<AssetLoad<T>> LoadAsync(const std::string& path) {
        auto load = std::make_shared<AssetLoad<T>>();
        Begin(load, path, typeid(T));
        return load;
    }
    /// Returns the paths of all assets of this type in a folder and its subfolders, sorted.
    template <typename T>
    static std::vector<std::string> List(const std::string& folder) {
        return List(folder, typeid(T));
    }

private:
    friend class AssetLoader;
    static std::vector<std::string> List(const std::string& folder, std::type_index type);
    static std::shared_ptr<AssetJob> JobFor(const std::string& path, std::type_index type);
    static void Begin(const std::shared_ptr<LoadRequest>& load, const std::string& path,
                      std::type_index type);
    static std::any Find(const std::string& path, std::type_index type);
};

}  // namespace engine
