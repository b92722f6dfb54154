#include "engine/device/Folders.h"

#include <pwd.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cstdlib>
#include <filesystem>

#include "engine/base/Errors.h"
#include "engine/base/Log.h"
#include "engine/base/Settings.h"
#include "engine/base/Text.h"
#include "engine/device/Files.h"

namespace engine::folders {

namespace {

namespace fs = std::filesystem;

bool IsAbsolute(const char* path) { return path && *path == '/'; }

/// Returns the home folder that the system's user database names, or an empty string if there is none.
std::string HomeInUserDatabase() {
    const passwd* user = getpwuid(getuid());
    const bool hasHome = user && IsAbsolute(user->pw_dir);
    return hasHome ? user->pw_dir : "";
}

/// Returns the user's home folder, or throws if there is none. Never uses a folder such as /tmp instead:
/// downloaded code is loaded from below this folder, so other users must not be able to write there.
fs::path Home() {
    const char* home = std::getenv("HOME");
    if (IsAbsolute(home)) return home;

    static const std::string homeInDatabase = HomeInUserDatabase();
    if (homeInDatabase.empty())
        throw FileError(FileError::NotFound, "Can't find the user's home folder; set HOME to it");
    return homeInDatabase;
}

/// Returns a standard folder of the desktop: the path in the environment variable `variable` if that's an
/// absolute path, otherwise the folder `usual` in the user's home folder.
fs::path DesktopFolder(const char* variable, const char* usual) {
    const char* folder = std::getenv(variable);
    return IsAbsolute(folder) ? fs::path(folder) : Home() / usual;
}

/// Returns the current user's folder below `base`, or `base` itself if no user is set. Slashes in the user's
/// name are escaped, so that it's always a single folder.
std::string UserFolder(const fs::path& base) {
    const std::string& user = Settings::Get().user;
    if (user.empty()) return base;
    return base / "users" / ("_" + ReplaceAll(user, "/", "%2F"));
}

/// Returns the current user's folder that contains Persistent() and Private().
std::string Data() {
    const std::string& data = Settings::Get().data;
    if (!data.empty()) return UserFolder(fs::absolute(data).lexically_normal());
    return UserFolder(DesktopFolder("XDG_DATA_HOME", ".local/share") / "ostrel");
}

/// Creates the folder if it doesn't exist, and returns its path.
std::string CreateIfMissing(std::string folder) {
    try {
        files::CreateFolder(folder);
    } catch (const FileError& error) {
        // Ignore a full disk: reading then finds no files, and writing throws an error of its own.
        if (error.Code() != FileError::DiskFull) throw;
    }
    return folder;
}

/// Writes a file to `folder` and removes it again. Throws a FileError if the disk has no room for it.
void TestWriting(const std::string& folder) {
    // About as many bytes as settings, accounts and all other small files need.
    constexpr size_t Enough = 64 << 10;
    const std::string path = folder + "/probe";
    files::Write(path, std::string(Enough, '?'));
    files::Remove(path);
}

}  // namespace

std::string Content() {
    const std::string& content = Settings::Get().content;
    if (!content.empty()) return fs::absolute(content).lexically_normal();

    // By default, the content is beside the folder that contains the running program.
    static const std::string shippedContent =
        fs::read_symlink("/proc/self/exe").parent_path().parent_path() / "content";
    return shippedContent;
}

std::string Persistent() { return CreateIfMissing(Data() + "/persistent"); }

std::string Cache() {
    const bool hasOwnDataFolder = !Settings::Get().data.empty();
    if (hasOwnDataFolder) return CreateIfMissing(Data() + "/cache");
    return CreateIfMissing(UserFolder(DesktopFolder("XDG_CACHE_HOME", ".cache") / "ostrel"));
}

std::string Private() {
    std::string folder = CreateIfMissing(Data() + "/private");

    // Let only the owner use the folder. Ignore errors, because some file systems have no permissions.
    constexpr unsigned AccessByOthers = 077, OnlyForOwner = 0700;
    struct stat status;
    const bool isOpenToOthers = stat(folder.c_str(), &status) == 0 && (status.st_mode & AccessByOthers);
    if (isOpenToOthers) chmod(folder.c_str(), OnlyForOwner);
    return folder;
}

bool HasFreeSpace() {
    // Test each folder, because they may be on different disks.
    try {
        TestWriting(Persistent());
        TestWriting(Cache());
        TestWriting(Private());
    } catch (const FileError& error) {
        if (error.Code() != FileError::DiskFull) throw;
        return false;
    }
    return true;
}

bool Lock() {
    try {
        const bool isLocked = files::Lock(Private() + "/in-use");
        if (!isLocked) return false;
    } catch (const FileError& error) {
        // On a full disk, the file to lock can't be created. Start without the lock.
        if (error.Code() != FileError::DiskFull) throw;
    }

    // Settings and accounts need the space more than cached downloads.
    if (!HasFreeSpace()) CatchAndLog("Emptying the cache", [] { files::Remove(Cache()); });
    return true;
}

}  // namespace engine::folders
