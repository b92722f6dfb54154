#include "app/Checks.h"

#include <unistd.h>

#include <cerrno>
#include <cstdio>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <utility>

#include "engine/base/Errors.h"
#include "engine/base/JsonData.h"
#include "engine/base/Settings.h"
#include "engine/base/Text.h"
#include "engine/device/Files.h"
#include "engine/device/Folders.h"
#include "engine/device/Platform.h"

using namespace engine;

namespace {

/// Returns the errno value that says why the file or folder can't be read, or 0 if it can.
int CheckReadable(const std::string& path, bool isFolder) {
    if (access(path.c_str(), R_OK) != 0) return errno;
    if (std::filesystem::is_directory(path) == isFolder) return 0;
    return isFolder ? ENOTDIR : EISDIR;
}

/// Returns the errno value that says why the file can't be written, or 0 if it can. Creates a missing file.
int CheckWritable(const std::string& path) {
    const std::ofstream file(path, std::ios::app);
    return file ? 0 : errno;
}

/// Throws an error that names the setting, unless `error`, an errno value, is 0.
void ThrowIfFailed(const char* setting, const std::string& path, int error) {
    if (error) throw InvalidArgumentError(Format("--{0} {1}: {2}", setting, path, std::strerror(error)));
}

/// Checks that all files and folders that the client reads exist and can be read.
void CheckSources(const Settings& settings) {
    struct Source {
        const char* setting;
        const std::string& path;
        bool isFolder;
    };
    constexpr bool File = false, Folder = true;
    const Source sources[] = {
        {"content", settings.content, Folder},     {"libraries", settings.libraries, Folder},
        {"deployment", settings.deployment, File}, {"authority", settings.authority, File},
        {"microphone", settings.microphone, File}, {"robot", settings.robot, File}};
    for (const auto& [setting, path, isFolder] : sources) {
        if (!path.empty()) ThrowIfFailed(setting, path, CheckReadable(path, isFolder));
    }
}

/// Checks that the file with the deployment's keys and hosts is valid JSON.
void CheckDeployment(const Settings& settings) {
    if (settings.deployment.empty()) return;
    try {
        JsonData::Parse(files::Read(settings.deployment));
    } catch (const JsonError&) {
        throw InvalidArgumentError(
            Format("--deployment {0}: the file isn't valid JSON", settings.deployment));
    }
}

/// Checks the files that the client writes. Leaves no new files behind.
void CheckTargets(const Settings& settings) {
    const std::pair<const char*, const std::string&> targets[] = {
        {"picture", settings.picture}, {"heard", settings.heard}, {"trace", settings.trace}};
    for (const auto& [setting, path] : targets) {
        if (path.empty()) continue;
        const bool existed = files::Exists(path);
        ThrowIfFailed(setting, path, CheckWritable(path));
        if (!existed) std::remove(path.c_str());
    }
}

}  // namespace

void CheckSettings(const Settings& settings) {
    // Throws an error if the profile is invalid.
    GetBuildProfile();
    CheckSources(settings);
    CheckDeployment(settings);
    CheckTargets(settings);
}

/// Reserves the data folders of `settings.user`. If another client is already using them, both share the
/// folders of a user whom the settings name. Otherwise, changes `settings.user` to a guest whose folders are
/// free.
void ReserveUserFolders(Settings& settings) {
    const bool isUserNamed = !settings.user.empty();
    bool isOtherRunning = false;
    try {
        // Lock() always reserves the folders of the current `settings.user`.
        bool isReserved = folders::Lock();
        isOtherRunning = !isReserved;

        // Find a free guest user, unless the settings name a user. The numbers begin with 2, because the
        // first client runs without a user name.
        for (int number = 2; !isReserved && !isUserNamed; ++number) {
            settings.user = Format("guest{0}", number);
            settings.isGuest = true;
            isReserved = folders::Lock();
        }
    } catch (const FileError& error) {
        throw InvalidArgumentError(
            Format("Can't write to the data folder: {0}. Choose another one with --data", error.what()));
    }
    if (isOtherRunning)
        std::fprintf(stderr, "Another client is already running; this one %suses the data of the user %s\n",
                     isUserNamed ? "also " : "", settings.user.c_str());
}
