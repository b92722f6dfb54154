#pragma once

#include <chrono>
#include <string>

// Paths and addresses for scenes, and the time limit for small files. Don't confuse this PathUtils with the
// framework's class of the same name.

namespace Telvo::Zuzi::QEL::SCSceneLoader {

/// Time limit for downloading a small file, from the request to the last byte. Long enough for a slow
/// connection.
constexpr std::chrono::seconds FileTimeout{30};

class PathUtils {
public:
    static std::string ComponentFolderPath();
    static std::string ComponentConfigPath() { return ComponentFolderPath() + "/components.json"; }
    /// Returns the folder for a component's catalog. Throws an InvalidArgumentError if the id isn't a plain
    /// file name, since ids come from the network.
    static std::string CatalogFolderPath(const std::string& ID);
    static std::string CatalogFilePath(const std::string& ID) {
        return CatalogFolderPath(ID) + "/catalog_sc.json";
    }
    /// Returns the path without a slash or backslash at its end.
    static std::string RemoveBackSlash(const std::string& path);
};

class EnvUtils {
public:
    static std::string Domain();
    /// Returns the text that replaces "{platform}" in the addresses of catalogs. It is the same on all
    /// devices.
    static std::string GetPlatform() { return "Android"; }
};

}  // namespace Telvo::Zuzi::QEL::SCSceneLoader
