#include "client/avatar/files/KitFolders.h"

#include <filesystem>

#include "client/framework/App.h"
#include "client/framework/PathUtils.h"
#include "engine/base/Log.h"

namespace LOM::Ivra::folders {

using Telvo::APPFramework::Utility::App;
using Telvo::APPFramework::Utility::PathUtils;

namespace {

std::string CheckedPath(std::string (*folder)(const std::string&), const std::string& name) {
    const std::filesystem::path path = std::filesystem::path(name).lexically_normal();
    if (path.is_relative() && (path.empty() || *path.begin() != "..")) return folder(name);
    engine::LogWarning("路径为空！ {0}", name);
    return {};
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
