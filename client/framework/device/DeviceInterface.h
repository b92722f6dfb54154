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

/// Two of them share one permission of the system with two others, and are granted together.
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
/// Runs on whatever thread the system has for it.
using PermissionCallback = std::function<void(PermissionResultData)>;

// What a device tells of itself as text, and the name under which its window answers.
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

/// One kind of device behind DeviceInterface, which says what the functions do.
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
    virtual std::string SaveImageToGallery(const engine::Asset<engine::Texture>& texture2D,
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
    /// To the callback, when there is one; on the calling thread.
    static void ReportPermission(const PermissionResultData& result);
};

/// All that the client asks of the device and its system. Main thread only.
class DeviceInterface : public VR::Singleton2<DeviceInterface> {
public:
    void OnCreated() override;
    /// Puts another device in place.
    void RegiestDevice(std::shared_ptr<DeviceBase> device);

    std::string GetAppVersion() { return m_Device->GetAppVersion(); }
    void JumpToAppStore() { m_Device->JumpToAppStore(); }
    void JumpToAppStore(const std::string& packageName) { m_Device->JumpToAppStore(packageName); }
    void InstallApp(const std::string& path) { m_Device->InstallApp(path); }
    std::string GetSystemModel() { return m_Device->GetSystemModel(); }
    bool HasUserAuthorizedPermission(PermissionType permission) {
        return m_Device && m_Device->HasUserAuthorizedPermission(permission);
    }
    /// The answers come one by one to the permission callback.
    void RequestPemission(const std::vector<PermissionType>& permissions) {
        m_Device->RequestPermission(permissions);
    }
    void SetPermissionCallback(PermissionCallback callback) {
        m_Device->SetPermissionCallback(std::move(callback));
    }
    engine::Reachability CheckNet() { return m_Device->CheckNet(); }
    int GetWifiIntensity() { return m_Device->GetWifiIntensity(); }
    int GetSignalIntensity() { return m_Device->GetSignalIntensity(); }
    /// A full battery isn't charging.
    bool DeviceIsCharging() { return m_Device->DeviceIsCharging(); }
    /// 0 to 1; -1 without a battery.
    float GetDeviceElectricQuantity() { return m_Device->GetDeviceElectricQuantity(); }
    int GetHandElectricQuantity(int hand) { return m_Device->GetHandElectricQuantity(hand); }
    /// Answers the saved picture's address.
    std::string SaveImageToGallery(const engine::Asset<engine::Texture>& texture2D, const std::string& title,
                                   const std::string& description) {
        return m_Device->SaveImageToGallery(texture2D, title, description);
    }
    /// A short message over everything.
    void ShowTosat(const std::string& text) {
        if (!text.empty()) m_Device->ShowTosat(text);
    }
#define FACT(name, method) \
    std::string name() { return m_Device->name(); }
    DEVICE_FACTS(FACT)
#undef FACT
    std::string GetUUID() { return m_Device->GetUUID(); }
    std::string GetAppType() { return m_Device->GetAppType(); }
    /// In bytes.
    int64_t GetFreeDiskSpace() { return m_Device->GetFreeDiskSpace(); }
    void ExitApp() { m_Device->ExitApp(); }
    void CopyTextToClipboard(const std::string& text);

    BOOST_DESCRIBE_CLASS(DeviceInterface, (VR::Singleton2<DeviceInterface>), (), (), ())

private:
    std::shared_ptr<DeviceBase> m_Device;
};

/// Sample values.
class TestData : public VR::Singleton2<TestData> {
public:
    int endpointID = 1, channelID = 1;
    std::string deviceType = "Phone", appVersion = "2.3.0.1";

    BOOST_DESCRIBE_CLASS(TestData, (VR::Singleton2<TestData>),
                         (endpointID, channelID, deviceType, appVersion), (), ())
};

}  // namespace Telvo::APPFramework::Native
