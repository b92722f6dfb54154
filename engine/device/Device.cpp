#include "engine/device/Device.h"

#include <sys/statvfs.h>
#include <sys/sysinfo.h>
#include <unistd.h>

#include <cstdlib>
#include <filesystem>
#include <map>
#include <mutex>

#include "engine/base/Crypto.h"
#include "engine/base/Errors.h"
#include "engine/base/Log.h"
#include "engine/base/Settings.h"
#include "engine/base/Text.h"
#include "engine/device/Files.h"
#include "engine/device/Folders.h"
#include "engine/device/Programs.h"
#include "engine/scene/MainThreadQueue.h"

namespace engine {

namespace {

// The client's version. It's defined only here.
constexpr const char* Version = "1.0.0";
constexpr int VersionCode = 1;

/// Returns the kind of network that the device reports to the client. The setting "network" determines it.
Reachability ReadReachability() {
    const std::string& network = Settings::Get().network;
    if (network == "none") return Reachability::None;
    if (network == "carrier") return Reachability::CarrierData;
    return Reachability::LocalNetwork;
}

/// Returns the text of a system file that describes the device, or an empty string if it can't be read.
std::string ReadSystemFile(const std::string& path) {
    try {
        return files::Exists(path) ? std::string(Trim(files::Read(path))) : "";
    } catch (const FileError&) {
        return "";  // the file exists, but this user may not read it
    }
}

/// Returns the name and version of the operating system.
std::string SystemName() {
    constexpr std::string_view Key = "PRETTY_NAME=";
    for (const std::string& line : Split(ReadSystemFile("/etc/os-release"), "\n")) {
        if (line.starts_with(Key)) return ReplaceAll(line.substr(Key.size()), "\"", "");
    }
    return "Linux";
}

/// Returns the user's language and region, such as "zh_CN".
std::string Locale() {
    // The variables are in their order of precedence.
    for (const char* variable : {"LC_ALL", "LC_MESSAGES", "LANG"}) {
        const char* value = std::getenv(variable);
        if (!value || !*value) continue;

        // Remove the character set, as in "zh_CN.UTF-8". "C" and "POSIX" name no language.
        const std::string locale = Split(value, ".").front();
        const bool hasLanguage = locale != "C" && locale != "POSIX";
        if (hasLanguage) return locale;
    }
    return "en_US";
}

/// Returns the state of the computer's battery, as the system's files describe it.
Battery ReadBattery() {
    namespace fs = std::filesystem;
    std::error_code error;
    for (fs::directory_iterator entry("/sys/class/power_supply", error), end; !error && entry != end;
         entry.increment(error)) {
        const std::string folder = entry->path();
        // The scope "Device" marks the battery of a peripheral, such as a wireless mouse.
        const bool suppliesComputer =
            ReadSystemFile(folder + "/type") == "Battery" && ReadSystemFile(folder + "/scope") != "Device";
        if (!suppliesComputer) continue;

        const auto percent = ParseInteger<int32_t>(ReadSystemFile(folder + "/capacity"));
        if (percent) {
            return {.level = static_cast<float>(*percent) / 100,
                    .charging = ReadSystemFile(folder + "/status") == "Charging"};
        }
    }
    return {};  // no battery
}

/// Returns the free disk space for persistent data, in bytes; 0 if the system can't tell.
uint64_t ReadFreeDiskSpace() {
    struct statvfs status;
    if (statvfs(folders::Persistent().c_str(), &status) != 0) return 0;
    return static_cast<uint64_t>(status.f_bavail) * status.f_frsize;
}

/// Calls Device::onNoBrowser on the main thread, so that the client can tell the user. Can itself be called
/// from any thread.
void NotifyNoBrowser() {
    MainThreadQueue::Get().Queue([] {
        const auto onNoBrowser = Device::Get().onNoBrowser;
        if (onNoBrowser) onNoBrowser();
    });
}

/// Opens `url` in the system's browser. Rejects everything but web addresses, because some addresses come
/// from servers, and xdg-open would also open files and programs.
void ShowInBrowser(const std::string& url) {
    const bool isWebAddress = url.starts_with("https://") || url.starts_with("http://");
    if (!isWebAddress) {
        LogError("Only web addresses can be opened in the browser");
        return;
    }

    // If xdg-open is missing, Start() returns false. If it runs but fails, Start() calls NotifyNoBrowser().
    const bool hasStarted = programs::Start({"xdg-open", url}, NotifyNoBrowser);
    if (!hasStarted) NotifyNoBrowser();
}

}  // namespace

Device::Device()
    : model(ReadSystemFile("/sys/class/dmi/id/product_name")),
      system(SystemName()),
      locale(Locale()),
      reachability(ReadReachability()),
      applicationVersion(Version),
      applicationVersionCode(VersionCode),
      // These two are functions, because the values change while the client runs.
      battery(ReadBattery),
      freeDiskSpace(ReadFreeDiskSpace),
      openUrl(ShowInBrowser) {
    // gethostname() may leave out the 0 at the end of a long name, so keep the one in the last byte.
    char host[256] = "";
    gethostname(host, sizeof host - 1);
    name = host;

    if (model.empty()) model = "PC";

    struct sysinfo memory;
    if (sysinfo(&memory) == 0) {
        const auto bytes = memory.totalram * memory.mem_unit;
        memoryMegabytes = static_cast<int>(bytes >> 20);
    }
}

Device& Device::Get() {
    static Device& device = *new Device;
    return device;
}

std::string Device::UniqueId() const {
    // Ids that this process has created, by file path. An id must stay the same until the process ends, even
    // if it can't be saved. The map is never destroyed, so that it can be used until then.
    static std::mutex mutex;
    static auto& createdIds = *new std::map<std::string, std::string>;

    const std::lock_guard lock(mutex);
    const std::string path = folders::Private() + "/device-id";
    const std::string savedId = ReadSystemFile(path);
    if (!savedId.empty()) return savedId;

    std::string& id = createdIds[path];
    const bool isNew = id.empty();
    if (isNew) id = ToHex(RandomBytes(16));

    // Another client may have saved its id in the meantime. Then use that one, and leave the file unchanged.
    const auto writeFirstId = [&]() -> std::optional<std::string> {
        const std::string otherId = ReadSystemFile(path);
        if (otherId.empty()) return id;
        id = otherId;
        return std::nullopt;
    };
    constexpr unsigned OnlyForOwner = 0600;
    try {
        files::Change(path, writeFirstId, OnlyForOwner);
    } catch (const FileError& error) {
        if (isNew)
            LogError("Can't save the device's id, so the next start will use another one: {0}", error.what());
    }
    return id;
}

}  // namespace engine
