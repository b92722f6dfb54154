#include "app/Checks.h"

#include <unistd.h>

#include <cerrno>
#include <cstdio>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <tuple>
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
int CheckReadable(const std::string& path, bool folder) {
    if (access(path.c_str(), R_OK) != 0) return errno;
    if (std::filesystem::is_directory(path) == folder) return 0;
    return folder ? ENOTDIR : EISDIR;
}

}  // namespace

void CheckSettings(const Settings& settings) {
    GetBuildProfile();
    const auto refuse = [](const char* name, const std::string& path, int error) {
        if (error) throw InvalidArgumentError(Format("--{0} {1}: {2}", name, path, std::strerror(error)));
    };
    const std::tuple<const char*, const std::string&, bool> sources[] = {
        {"content", settings.content, true},        {"libraries", settings.libraries, true},
        {"deployment", settings.deployment, false}, {"authority", settings.authority, false},
        {"microphone", settings.microphone, false}, {"robot", settings.robot, false}};
    for (const auto& [name, path, folder] : sources) {
        if (!path.empty()) refuse(name, path, CheckReadable(path, folder));
    }
    if (!settings.deployment.empty()) {
        try {
            JsonData::Parse(files::Read(settings.deployment));
        } catch (const JsonError&) {
            throw InvalidArgumentError(
                Format("--deployment {0}: the file isn't valid JSON", settings.deployment));
        }
    }
    const std::pair<const char*, const std::string&> targets[] = {
        {"picture", settings.picture}, {"heard", settings.heard}, {"trace", settings.trace}};
    for (const auto& [name, path] : targets) {
        if (path.empty()) continue;
        const bool there = files::Exists(path);
        refuse(name, path, std::ofstream(path, std::ios::app) ? 0 : errno);
        if (!there) std::remove(path.c_str());
    }
}

void ReserveUserFolders(Settings& settings) {
    const bool named = !settings.user.empty();
    bool beside = false;
    try {
        for (int number = 2; !folders::Lock(); ++number) {
            beside = true;
            if (named) break;
            settings.user = Format("guest{0}", number);
            settings.isGuest = true;
        }
    } catch (const FileError& error) {
        throw InvalidArgumentError(
            Format("Can't write to the data folder: {0}. Choose another one with --data", error.what()));
    }
    if (beside)
        std::fprintf(stderr, "Another client is already running; this one %suses the data of the user %s\n",
                     named ? "also " : "", settings.user.c_str());
}
