#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "client/framework/Singleton.h"
#include "engine/base/Asset.h"
#include "engine/device/Device.h"

namespace engine {
class Texture;
}

namespace Telvo::APPFramework::Native {

/// Permissions that the client can ask for. Android has only one permission for ReadExternalStorage and
/// ReadAlbum, so these two are always granted together. So are WriteExternalStorage and WriteAlbum.
enum class PermissionType {
    AccessCoarseLocation,
    ReadPhoneState,
    ReadExternalStorage,
    WriteExternalStorage,
    ReadAlbum,
    WriteAlbum,
    Microphone,
    Camera
};

struct PermissionResultData {
    PermissionType permissionType;
    bool success;
};
/// Callback for the result of a permission request. It may run on any thread.
using PermissionCallback = std::function<void(PermissionResultData)>;

// Functions that return a fact about the device as text, and the Java methods that they call.
#define DEVICE_FACTS(FACT)                   \
    FACT(GetModel, "getModel")               \
    FACT(GetManufacturer, "getManufacturer") \
    FACT(GetVersion, "getPhoneVersion")      \
    FACT(GetIMEI1, "getIMEI1")               \
    FACT(GetIMEI2, "getIMEI2")               \
    FACT(GetSSID, "getSSID")                 \
    FACT(GetBSSID, "getBSSID")               \
    FACT(GetOAID, "getOAID")                 \
    FACT(GetRam, "getRam")                   \
    FACT(GetRomSpace, "getRomSpace")         \
    FACT(GetCpuRate, "getCpuRate")           \
    FACT(GetVersionCode, "getVersionCode")

/// Base class for the devices that DeviceInterface can use. The functions are documented in DeviceInterface.
class DeviceBase {
public:
    virtual ~DeviceBase() = default;

    virtual void Init() {}
    virtual std::string GetAppVersion() { return engine::Device::Get().applicationVersion; }
    virtual void JumpToAppStore() = 0;
    virtual void JumpToAppStore(const std::string& packageName) = 0;
    virtual void InstallApp(const std::string& path) = 0;
    virtual std::string GetSystemModel() { return engine::Device::Get().model; }
    virtual bool HasUserAuthorizedPermission(PermissionType permission) = 0;
    virtual void RequestPermission(const std::vector<PermissionType>& permissions) = 0;
    virtual void SetPermissionCallback(PermissionCallback callback);
    virtual engine::Reachability CheckNet() { return engine::Device::Get().reachability; }
    virtual int GetWifiIntensity() = 0;
    virtual int GetSignalIntensity() = 0;
    virtual bool DeviceIsCharging() { return engine::Device::Get().battery().charging; }
    virtual float GetDeviceElectricQuantity() { return engine::Device::Get().battery().level; }
    virtual int GetHandElectricQuantity(int hand) = 0;
    virtual std::string SaveImageToGallery(const engine::Asset<engine::Texture>& picture,
                                           const std::string& title, const std::string& description) = 0;
    virtual void ShowTosat(const std::string& text) = 0;
#define FACT(name, method) virtual std::string name() = 0;
    DEVICE_FACTS(FACT)
#undef FACT
    virtual std::string GetUUID() = 0;
    virtual std::string GetAppType() = 0;
    virtual int64_t GetFreeDiskSpace() = 0;
    virtual void ExitApp() = 0;

protected:
    /// Calls the permission callback, if there is one, on the calling thread.
    static void RunPermissionCallback(const PermissionResultData& result);
};

/// Gives access to facts about the device and to functions of its operating system. Main thread only.
class DeviceInterface : public VR::Singleton2<DeviceInterface> {
public:
    void OnCreated() override;
    /// Sets the device that all functions below use.
    void RegiestDevice(std::shared_ptr<DeviceBase> device);

    std::string GetAppVersion() { return m_Device->GetAppVersion(); }
    void JumpToAppStore() { m_Device->JumpToAppStore(); }
    void JumpToAppStore(const std::string& packageName) { m_Device->JumpToAppStore(packageName); }
    void InstallApp(const std::string& path) { m_Device->InstallApp(path); }
    std::string GetSystemModel() { return m_Device->GetSystemModel(); }
    bool HasUserAuthorizedPermission(PermissionType permission) {
        return m_Device && m_Device->HasUserAuthorizedPermission(permission);
    }
    /// Asks the user for permissions. The permission callback is called for each of them separately.
    void RequestPemission(const std::vector<PermissionType>& permissions) {
        m_Device->RequestPermission(permissions);
    }
    void SetPermissionCallback(PermissionCallback callback) {
        m_Device->SetPermissionCallback(std::move(callback));
    }
    engine::Reachability CheckNet() { return m_Device->CheckNet(); }
    int GetWifiIntensity() { return m_Device->GetWifiIntensity(); }
    int GetSignalIntensity() { return m_Device->GetSignalIntensity(); }
    /// Returns whether the battery is charging. False once it's full.
    bool DeviceIsCharging() { return m_Device->DeviceIsCharging(); }
    /// Returns the battery's charge from 0 to 1, or -1 if the device has no battery.
    float GetDeviceElectricQuantity() { return m_Device->GetDeviceElectricQuantity(); }
    int GetHandElectricQuantity(int hand) { return m_Device->GetHandElectricQuantity(hand); }
    /// Saves a picture to the device's gallery, and returns the address of the saved picture.
    std::string SaveImageToGallery(const engine::Asset<engine::Texture>& picture, const std::string& title,
                                   const std::string& description) {
        return m_Device->SaveImageToGallery(picture, title, description);
    }
    /// Shows a short message on top of everything else on the screen. Does nothing if `text` is empty.
    void ShowTosat(const std::string& text) {
        if (!text.empty()) m_Device->ShowTosat(text);
    }
#define FACT(name, method) \
    std::string name() { return m_Device->name(); }
    DEVICE_FACTS(FACT)
#undef FACT
    std::string GetUUID() { return m_Device->GetUUID(); }
    std::string GetAppType() { return m_Device->GetAppType(); }
    /// Returns the free disk space in bytes.
    int64_t GetFreeDiskSpace() { return m_Device->GetFreeDiskSpace(); }
    void ExitApp() { m_Device->ExitApp(); }
    void CopyTextToClipboard(const std::string& text);

    BOOST_DESCRIBE_CLASS(DeviceInterface, (VR::Singleton2<DeviceInterface>), (), (), ())

private:
    std::shared_ptr<DeviceBase> m_Device;
};

/// Sample values of a device. The client itself doesn't use them.
class TestData : public VR::Singleton2<TestData> {
public:
    int endpointID = 1, channelID = 1;
    std::string deviceType = "Phone", appVersion = "2.3.0.1";

    BOOST_DESCRIBE_CLASS(TestData, (VR::Singleton2<TestData>),
                         (endpointID, channelID, deviceType, appVersion), (), ())
};

}  // namespace Telvo::APPFramework::Native
