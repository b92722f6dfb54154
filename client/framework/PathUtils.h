#pragma once

#include <cstdint>
#include <optional>
#include <string>

namespace Telvo::APPFramework::Utility {

/// Paths of shipped and downloaded files.
class PathUtils {
public:
    /// Returns the location of a file that was shipped with the client: a path or a URL, depending on the
    /// platform. Read the file with GetDataFromStreamingAssets().
    static std::string GetStreamingFilePath(const std::string& filename);
    static std::string GetPersistentDataPath(const std::string& filename);
    /// Returns the contents of a shipped or downloaded file, and blocks until they are read. If that fails,
    /// logs a line and returns std::nullopt.
    static std::optional<std::string> GetDataFromStreamingAssets(const std::string& filePath);
    static std::string GetAssetsPath(const std::string& name) { return "mobile/" + name; }
};

}  // namespace Telvo::APPFramework::Utility

/// Folders for files that the user saves. Missing folders are created. Each signed-in player has separate
/// folders for textures, videos, shares and templates.
class PathUtils {
public:
    static std::string GetPersistentDataPath(const std::string& filename);
    static std::string SaveDataFolderPath();
    /// Returns a folder of the signed-in player, or of player 0 if nobody is signed in. Creates it if it
    /// doesn't exist.
    static std::string FolderUnderSaveData(const std::string& folderName);
    static std::string TexturesFolderPath() { return FolderUnderSaveData("Textures"); }
    static std::string VideosFolderPath() { return FolderUnderSaveData("Videos"); }
    static std::string ShareFolderPath() { return FolderUnderSaveData("Shares"); }
    static std::string UserCacheFloderPath() { return FolderUnderSaveData("Templates"); }

    /// Sets the function that returns the network id of the signed-in player, or 0 if nobody is signed in.
    /// The player's folders are named after this id. Called by NetworkManager.
    static void SetPlayerId(uint64_t (*getPlayerId)());
};
