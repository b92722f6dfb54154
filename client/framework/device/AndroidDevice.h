#pragma once

#include "client/framework/device/DeviceInterface.h"
#include "engine/device/Java.h"

namespace Telvo::APPFramework::Native {

/// Calls Java methods of the client's activity (its window on Android). Most functions throw a JavaError if
/// there is no activity.
class AndroidDevice : public DeviceBase {
public:
    AndroidDevice();

    void JumpToAppStore() override {}
    void JumpToAppStore(const std::string&) override {}
    void InstallApp(const std::string& path) override { currentActivity.Call("installApk", path); }
    bool HasUserAuthorizedPermission(PermissionType permission) override;
    void RequestPermission(const std::vector<PermissionType>& permissions) override;
    int GetWifiIntensity() override { return currentActivity.Call<int32_t>("obtainWifiStrength"); }
    int GetSignalIntensity() override { return currentActivity.Call<int32_t>("getOperatorStrength"); }
    int GetHandElectricQuantity(int) override { return 0; }
    std::string SaveImageToGallery(const engine::Asset<engine::Texture>& picture, const std::string& title,
                                   const std::string& description) override;
    void ShowTosat(const std::string& text) override;
#define FACT(name, method) \
    std::string name() override { return currentActivity.Call<std::string>(method); }
    DEVICE_FACTS(FACT)
#undef FACT
    std::string GetUUID() override { return ""; }
    std::string GetAppType() override { return "android"; }
    /// Returns the free space in bytes, or 1024 if the activity can't tell it.
    int64_t GetFreeDiskSpace() override;
    void ExitApp() override { currentActivity.Call("ExitApp"); }

private:
    static engine::JavaObject MakePermissionCallback();
    static void onPermissionResult(const std::string& permission, int grantResult);

    engine::JavaObject currentActivity, permissionCallback;
};

}  // namespace Telvo::APPFramework::Native
