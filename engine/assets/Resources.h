#pragma once

#include <any>
#include <string>
#include <typeindex>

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

private:
    friend class AssetLoader;
    static std::any Find(const std::string& path, std::type_index type);
};

}  // namespace engine
