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

/// Modules are loaded from below it, so no place will do in which others could put something.
fs::path Home() {
    const char* home = std::getenv("HOME");
    if (home && *home == '/') return home;
    static const std::string known = [] {
        const passwd* user = getpwuid(getuid());
        return std::string(user && user->pw_dir && *user->pw_dir == '/' ? user->pw_dir : "");
    }();
    if (known.empty()) throw FileError(FileError::NotFound, "This user has no home folder");
    return known;
}

/// A folder that desktops agree on: the variable's, or its usual place in the home folder.
fs::path DesktopFolder(const char* variable, const char* usual) {
    const char* folder = std::getenv(variable);
    return folder && *folder == '/' ? fs::path(folder) : Home() / usual;
}

/// The present user's part below `base`. Any name is a single folder there.
std::string OfUser(const fs::path& base) {
    const std::string& user = Settings::Get().user;
    if (user.empty()) return base;
    return base / "users" / ("_" + ReplaceAll(user, "/", "%2F"));
}

std::string Data() {
    const std::string& data = Settings::Get().data;
    return OfUser(data.empty() ? DesktopFolder("XDG_DATA_HOME", ".local/share") / "ostrel"
                               : fs::absolute(data).lexically_normal());
}

std::string Existing(std::string folder) {
    try {
        files::CreateFolder(folder);
    } catch (const FileError& error) {
        // Readers find nothing there, and writers hear of it themselves.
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

std::string Persistent() { return Existing(Data() + "/persistent"); }

std::string Cache() {
    if (!Settings::Get().data.empty()) return Existing(Data() + "/cache");
    return Existing(OfUser(DesktopFolder("XDG_CACHE_HOME", ".cache") / "ostrel"));
}

std::string Private() {
    std::string folder = Existing(Data() + "/private");
    struct stat status;
    // A file system without rights may refuse.
    if (stat(folder.c_str(), &status) == 0 && status.st_mode & 077) chmod(folder.c_str(), 0700);
    return folder;
}

bool HaveRoom() {
    // As much as all small files together.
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

bool Claim() {
    try {
        if (!files::Claim(Private() + "/in-use")) return false;
    } catch (const FileError& error) {
        if (error.Code() != FileError::DiskFull) throw;
    }
    // Downloads mustn't take the room of what has to last.
    if (!HaveRoom()) Guarded("Emptying the cache", [] { files::Remove(Cache()); });
    return true;
}

}  // namespace engine::folders
