#pragma once

#include <chrono>
#include <string>

// Where things are, as scenes see it, and how long one waits for a small file. The framework's classes of the
// same names are others.

namespace Telvo::Zuzi::QEL::SCSceneLoader {

/// From the question to the last byte, on a slow line.
constexpr std::chrono::seconds FileLimit{30};

class PathUtils {
public:
    static std::string ComponentFolderPath();
    static std::string ComponentConfigPath() { return ComponentFolderPath() + "/components.json"; }
    /// Throws an InvalidArgumentError for an id that is no plain name: ids come from outside.
    static std::string CatalogFolderPath(const std::string& ID);
    static std::string CatalogFilePath(const std::string& ID) {
        return CatalogFolderPath(ID) + "/catalog_sc.json";
    }
    /// The path without its last character when that is a slash of either kind.
    static std::string RemoveBackSlash(const std::string& path);
};

class EnvUtils {
public:
    static std::string Domain();
    /// On every profile.
    static std::string GetPlatform() { return "Android"; }
};

}  // namespace Telvo::Zuzi::QEL::SCSceneLoader
