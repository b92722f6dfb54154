#pragma once

#include <cstdint>
#include <functional>
#include <string>

namespace engine {

enum class Reachability { None = 0, CarrierData = 1, LocalNetwork = 2 };

struct Battery {
    /// Charge from 0 to 1, or -1 if the device has no battery.
    float level = -1;
    /// Whether the battery is charging. False once it's full.
    bool charging = false;
};

/// Facts about the device and about this client. Tests can replace members, and reset all of them with
/// `Device::Get() = Device()`.
struct Device {
    /// Sets the members to what the system reports.
    Device();
    static Device& Get();

    /// Returns a random id for this device and user. It's created at first use and kept in
    /// folders::Private().
    std::string UniqueId() const;

    std::string name;
    std::string model;
    /// Name and version of the operating system.
    std::string system;
    /// Language and region, such as "zh_CN".
    std::string locale;
    int memoryMegabytes = 0;
    Reachability reachability;

    std::string applicationVersion;
    int applicationVersionCode;

    std::function<Battery()> battery;
    /// Returns the free disk space for persistent data, in bytes.
    std::function<uint64_t()> freeDiskSpace;
    /// Opens a web address in the system's browser.
    std::function<void(const std::string& url)> openUrl;
    /// Called on the main thread if `openUrl` couldn't open the address, usually because there is no browser.
    std::function<void()> onNoBrowser;
};

}  // namespace engine
