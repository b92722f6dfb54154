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

Reachability ReadReachability() {
    const std::string& network = Settings::Get().network;
    if (network == "none") return Reachability::None;
    return network == "carrier" ? Reachability::CarrierData : Reachability::LocalNetwork;
}

/// Returns the text of a system file that describes the device, or an empty string if it can't be read.
std::string ReadSystemFile(const std::string& path) {
    try {
        return files::Exists(path) ? std::string(Trim(files::Read(path))) : "";
    } catch (const FileError&) {
        return "";  // the file exists, but this user may not read it
    }
}

std::string SystemName() {
    for (const std::string& line : Split(ReadSystemFile("/etc/os-release"), "\n")) {
        if (line.starts_with("PRETTY_NAME=")) return ReplaceAll(line.substr(12), "\"", "");
    }
    return "Linux";
}

std::string Locale() {
    for (const char* variable : {"LC_ALL", "LC_MESSAGES", "LANG"}) {
        const char* value = std::getenv(variable);
        if (!value || !*value) continue;
        const std::string locale = Split(value, ".").front();
        if (locale != "C" && locale != "POSIX") return locale;
    }
    return "en_US";
}

Battery ReadBattery() {
    namespace fs = std::filesystem;
    std::error_code error;
    for (fs::directory_iterator entry("/sys/class/power_supply", error), end; !error && entry != end;
         entry.increment(error)) {
        const std::string folder = entry->path();
        if (ReadSystemFile(folder + "/type") != "Battery" || ReadSystemFile(folder + "/scope") == "Device")
            continue;
        const auto percent = ParseInteger<int32_t>(ReadSystemFile(folder + "/capacity"));
        if (percent)
            return {static_cast<float>(*percent) / 100, ReadSystemFile(folder + "/status") == "Charging"};
    }
    return {};
}

uint64_t ReadFreeDiskSpace() {
    struct statvfs status;
    if (statvfs(folders::Persistent().c_str(), &status) != 0) return 0;
    return static_cast<uint64_t>(status.f_bavail) * status.f_frsize;
}

void NotifyNoBrowser() {
    MainThreadQueue::Get().Queue([] {
        if (const auto tell = Device::Get().onNoBrowser) tell();
    });
}

/// Opens `url` in the system's browser. Rejects everything but web addresses, because some addresses come
/// from servers, and xdg-open would also open files and programs.
void ShowInBrowser(const std::string& url) {
    if (!url.starts_with("https://") && !url.starts_with("http://")) {
        LogError("Only web addresses can be opened in the browser");
        return;
    }
    if (!programs::Start({"xdg-open", url}, NotifyNoBrowser)) NotifyNoBrowser();
}

}  // namespace

Device::Device()
    : model(ReadSystemFile("/sys/class/dmi/id/product_name")),
      system(SystemName()),
      locale(Locale()),
      reachability(ReadReachability()),
      applicationVersion(Version),
      applicationVersionCode(VersionCode),
      battery(ReadBattery),
      freeDiskSpace(ReadFreeDiskSpace),
      openUrl(ShowInBrowser) {
    char host[256] = "";
    gethostname(host, sizeof host - 1);
    name = host;
    if (model.empty()) model = "PC";
    struct sysinfo memory;
    if (sysinfo(&memory) == 0) memoryMegabytes = static_cast<int>(memory.totalram * memory.mem_unit >> 20);
}

Device& Device::Get() {
    static Device& device = *new Device;
    return device;
}

std::string Device::UniqueId() const {
    // Ids that this process has created, by file path. An id must stay the same until the process ends, even
    // if it can't be saved.
    static std::mutex mutex;
    static auto& made = *new std::map<std::string, std::string>;

    const std::lock_guard lock(mutex);
    const std::string path = folders::Private() + "/device-id", kept = ReadSystemFile(path);
    if (!kept.empty()) return kept;
    std::string& id = made[path];
    const bool isNew = id.empty();
    if (isNew) id = ToHex(RandomBytes(16));
    const auto make = [&]() -> std::optional<std::string> {
        const std::string other = ReadSystemFile(path);  // another client may have written its id first
        if (other.empty()) return id;
        id = other;
        return std::nullopt;
    };
    try {
        files::Change(path, make, 0600);
    } catch (const FileError& error) {
        if (isNew)
            LogError("Can't save the device's id, so the next start will use another one: {0}", error.what());
    }
    return id;
}

}  // namespace engine
