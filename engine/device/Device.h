#pragma once

#include <cstdint>
#include <functional>
#include <string>

namespace engine {

enum class Reachability { None = 0, CarrierData = 1, LocalNetwork = 2 };

struct Battery {
    /// 0 to 1; -1 without a battery.
    float level = -1;
    /// A full battery isn't charging.
    bool charging = false;
};

/// What the client may ask about the device and about itself. Tests overwrite members, and put `device =
/// Device()` back afterwards.
struct Device {
    /// Reads what the device says of itself.
    Device();
    static Device& Get();

    /// Made at first use and kept below folders::Private(), so that every user of one device has another.
    std::string UniqueId() const;

    std::string name;
    std::string model;
    /// With its version.
    std::string system;
    /// Language and region, "zh_CN".
    std::string locale;
    int memoryMegabytes = 0;
    Reachability reachability;

    std::string applicationVersion;
    int applicationVersionCode;

    std::function<Battery()> battery;
    /// Bytes left for persistent data.
    std::function<uint64_t()> freeDiskSpace;
    /// Shows a web address in the system's browser.
    std::function<void(const std::string& url)> openUrl;
    /// Runs on the main thread when there was no browser to show it.
    std::function<void()> onNoBrowser;
};

}  // namespace engine
