#pragma once

#include <cstdint>
#include <optional>
#include <string>

namespace Telvo::APPFramework::Utility {

/// Where shipped and downloaded files are.
class PathUtils {
public:
    /// The address of a file shipped with the application; a request can read it on every platform.
    static std::string GetStreamingFilePath(const std::string& filename);
    static std::string GetPersistentDataPath(const std::string& filename);
    /// Reads a shipped file and blocks until it's there. None, with a log line, when that fails.
    static std::optional<std::string> GetDataFromStreamingAssets(const std::string& filePath);
    static std::string GetAssetsPath(const std::string& name) { return "mobile/" + name; }
};

}  // namespace Telvo::APPFramework::Utility

/// Folders for what a user saves, one set for each signed-in player. All are made when missing.
class PathUtils {
public:
    static std::string GetPersistentDataPath(const std::string& filename);
    static std::string SaveDataFolderPath();
    static std::string FolderUnderSaveData(const std::string& folderName);
    static std::string TexturesFolderPath() { return FolderUnderSaveData("Textures"); }
    static std::string VideosFolderPath() { return FolderUnderSaveData("Videos"); }
    static std::string ShareFolderPath() { return FolderUnderSaveData("Shares"); }
    static std::string UserCacheFloderPath() { return FolderUnderSaveData("Templates"); }

    /// The signed-in player's network id, 0 without one. The session sets it.
    static void SetPlayerId(uint64_t (*playerId)());
};
