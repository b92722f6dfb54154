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

/// Returns the user's home folder, or throws if there is none. Never uses a folder such as /tmp instead:
/// downloaded code is loaded from below this folder, so other users must not be able to write there.
fs::path Home() {
    const char* home = std::getenv("HOME");
    if (home && *home == '/') return home;
    static const std::string known = [] {
        const passwd* user = getpwuid(getuid());
        return std::string(user && user->pw_dir && *user->pw_dir == '/' ? user->pw_dir : "");
    }();
    if (known.empty())
        throw FileError(FileError::NotFound, "Can't find the user's home folder; set HOME to it");
    return known;
}

/// Returns a standard folder of the desktop: the path in the environment variable `variable` if that's an
/// absolute path, otherwise the folder `usual` in the user's home folder.
fs::path DesktopFolder(const char* variable, const char* usual) {
    const char* folder = std::getenv(variable);
    return folder && *folder == '/' ? fs::path(folder) : Home() / usual;
}

/// Returns the current user's folder below `base`, or `base` itself if no user is set. Slashes in the user's
/// name are escaped, so that it's always a single folder.
std::string UserFolder(const fs::path& base) {
    const std::string& user = Settings::Get().user;
    if (user.empty()) return base;
    return base / "users" / ("_" + ReplaceAll(user, "/", "%2F"));
}

std::string Data() {
    const std::string& data = Settings::Get().data;
    return UserFolder(data.empty() ? DesktopFolder("XDG_DATA_HOME", ".local/share") / "ostrel"
                                   : fs::absolute(data).lexically_normal());
}

std::string CreateIfMissing(std::string folder) {
    try {
        files::CreateFolder(folder);
    } catch (const FileError& error) {
        // Ignore a full disk: reading then finds no files, and writing throws an error of its own.
        if (error.Code() != FileError::DiskFull) throw;
    }
    return folder;
}

}  // namespace

std::string Content() {
    const std::string& content = Settings::Get().content;
    if (!content.empty()) return fs::absolute(content).lexically_normal();
    static const std::string beside =
        fs::read_symlink("/proc/self/exe").parent_path().parent_path() / "content";
    return beside;
}

std::string Persistent() { return CreateIfMissing(Data() + "/persistent"); }

std::string Cache() {
    if (!Settings::Get().data.empty()) return CreateIfMissing(Data() + "/cache");
    return CreateIfMissing(UserFolder(DesktopFolder("XDG_CACHE_HOME", ".cache") / "ostrel"));
}

std::string Private() {
    std::string folder = CreateIfMissing(Data() + "/private");
    struct stat status;
    // Let only the owner use the folder. Ignore errors, because some file systems have no permissions.
    if (stat(folder.c_str(), &status) == 0 && status.st_mode & 077) chmod(folder.c_str(), 0700);
    return folder;
}

bool HasFreeSpace() {
    // Number of bytes to write as a test: about as many as settings, accounts and all other small files need.
    constexpr size_t Enough = 64 << 10;
    try {
        for (std::string (*folder)() : {&Persistent, &Cache, &Private}) {
            const std::string probe = folder() + "/probe";
            files::Write(probe, std::string(Enough, '?'));
            files::Remove(probe);
        }
    } catch (const FileError& error) {
        if (error.Code() != FileError::DiskFull) throw;
        return false;
    }
    return true;
}

bool Lock() {
    try {
        if (!files::Lock(Private() + "/in-use")) return false;
    } catch (const FileError& error) {
        if (error.Code() != FileError::DiskFull) throw;
    }
    // If the disk is full, empty the cache: files that must be kept are more important than cached downloads.
    if (!HasFreeSpace()) CatchAndLog("Emptying the cache", [] { files::Remove(Cache()); });
    return true;
}

}  // namespace engine::folders
