#pragma once

#include <any>
#include <string>
#include <typeindex>
#include <vector>

#include "engine/assets/Loading.h"
#include "engine/base/Asset.h"

namespace engine {

/// What is built into the application, and there before any catalog is: small things that start-up shows.
///
///     const Asset<Template> panel = Resources::Load<Template>("mobile/UI/LoadingPanel");
///
/// Paths have no suffix. One path may have other content for one build profile; see content/README.md.
class Resources {
public:
    /// At once. None when there is no such thing of this type; damage is logged.
    template <typename T>
    static Asset<T> Load(const std::string& path) {
        const std::any asset = Find(path, typeid(T));
        return asset.has_value() ? std::any_cast<Asset<T>>(asset) : Asset<T>();
    }
    /// Read beside the main thread; completes in a later frame, as what a catalog loads.
    template <typename T>
    static std::shared_ptr<AssetLoad<T>> LoadAsync(const std::string& path) {
        auto load = std::make_shared<AssetLoad<T>>();
        Begin(load, path, typeid(T));
        return load;
    }
    /// The paths of all things of this type in a folder, in their order.
    template <typename T>
    static std::vector<std::string> List(const std::string& folder) {
        return List(folder, typeid(T));
    }

private:
    friend class AssetLoader;
    static std::vector<std::string> List(const std::string& folder, std::type_index type);
    static std::shared_ptr<AssetJob> JobFor(const std::string& path, std::type_index type);
    static void Begin(const std::shared_ptr<Loading>& load, const std::string& path, std::type_index type);
    static std::any Find(const std::string& path, std::type_index type);
};

}  // namespace engine
