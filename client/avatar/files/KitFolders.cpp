#include "client/avatar/files/KitFolders.h"

#include <filesystem>

#include "client/framework/App.h"
#include "client/framework/PathUtils.h"
#include "engine/base/Log.h"

namespace LOM::Ivra::folders {

using Telvo::APPFramework::Utility::App;
using Telvo::APPFramework::Utility::PathUtils;

namespace {

/// Returns `pathInFolder(name)`. If `name` leads out of the folder, logs a warning and returns an empty
/// string.
std::string CheckedPath(std::string (*pathInFolder)(const std::string&), const std::string& name) {
    const std::filesystem::path path = std::filesystem::path(name).lexically_normal();
    const bool staysInFolder = path.is_relative() && (path.empty() || *path.begin() != "..");
    if (!staysInFolder) {
        // The text says that the path is empty: that's what the caller gets.
        engine::LogWarning("路径为空！ {0}", name);
        return {};
    }
    return pathInFolder(name);
}

}  // namespace

bool ShouldSaveCopies() { return App::IsAndroid() || App::IsIOS(); }

std::string ShippedFileUrl(const std::string& name) {
    return CheckedPath(PathUtils::GetStreamingFilePath, name);
}

std::string PersistentFilePath(const std::string& name) {
    return CheckedPath(PathUtils::GetPersistentDataPath, name);
}

}  // namespace LOM::Ivra::folders
