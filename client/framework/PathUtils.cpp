#include "client/framework/PathUtils.h"

#include <filesystem>

#include "client/framework/LoggerUtils.h"
#include "engine/device/Files.h"
#include "engine/device/Folders.h"
#include "engine/device/Platform.h"
#include "engine/net/HttpRequest.h"

namespace {

using engine::HostPlatform;

/// Returns the network id of the signed-in player, or 0 if nobody is signed in. See PathUtils::SetPlayerId().
uint64_t (*g_getPlayerId)() = [] { return uint64_t{0}; };

/// Returns the path of the folder for files that the user saves. Never change its names, not even
/// "SavaDataAn": the client would no longer find what users have saved before.
std::filesystem::path GetSaveDataFolder() {
    const std::filesystem::path persistent = engine::folders::Persistent();
    switch (engine::GetHostPlatform()) {
        case HostPlatform::WindowsEditor:
        case HostPlatform::WindowsPlayer:
        case HostPlatform::MacEditor:
            return persistent.parent_path() / "SaveData";
        case HostPlatform::MacPlayer:
            return persistent.parent_path() / "SaveDataOS";
        case HostPlatform::IosPlayer:
            return persistent / "SaveDataIP";
        case HostPlatform::AndroidPlayer:
            return persistent.parent_path() / "SavaDataAn";
        default:
            return persistent;
    }
}

}  // namespace

namespace Telvo::APPFramework::Utility {

std::string PathUtils::GetStreamingFilePath(const std::string& filename) {
    const std::string data = engine::folders::Content();
    switch (engine::GetHostPlatform()) {
        case HostPlatform::WindowsEditor:
        case HostPlatform::WindowsPlayer:
        case HostPlatform::MacEditor:
            return "file://" + data + "/StreamingAssets/" + filename;
        case HostPlatform::MacPlayer:
            return "file://" + data + "/Resources/Data/StreamingAssets/" + filename;
        case HostPlatform::IosPlayer:
            return "file://" + data + "/Raw/" + filename;
        case HostPlatform::AndroidPlayer:
            return "jar:file://" + data + "!/assets/" + filename;
        default:
            return data + "/config/" + filename;
    }
}

std::string PathUtils::GetPersistentDataPath(const std::string& filename) {
    return engine::folders::Persistent() + "/" + filename;
}

std::optional<std::string> PathUtils::GetDataFromStreamingAssets(const std::string& filePath) {
    // On some platforms, the location of a shipped file is a URL. HttpRequest reads URLs and paths.
    const auto request = engine::HttpRequest::Send({.url = filePath});
    const engine::HttpAnswer& answer = request->Wait();
    if (answer.Succeeded()) return answer.body;
    LoggerUtils::Log("GetDataFromStreamingAssets caught error");
    return std::nullopt;
}

}  // namespace Telvo::APPFramework::Utility

std::string PathUtils::GetPersistentDataPath(const std::string& filename) {
    return Telvo::APPFramework::Utility::PathUtils::GetPersistentDataPath(filename);
}

std::string PathUtils::SaveDataFolderPath() {
    const std::filesystem::path folder = GetSaveDataFolder();
    engine::files::CreateFolder(folder);
    return folder;
}

std::string PathUtils::FolderUnderSaveData(const std::string& folderName) {
    const std::string folder =
        SaveDataFolderPath() + "/" + std::to_string(g_getPlayerId()) + "/" + folderName;
    engine::files::CreateFolder(folder);
    return folder;
}

void PathUtils::SetPlayerId(uint64_t (*getPlayerId)()) { g_getPlayerId = getPlayerId; }
