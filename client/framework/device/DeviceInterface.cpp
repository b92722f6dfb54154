#include "client/framework/device/DeviceInterface.h"

#include <mutex>

#include "client/framework/device/AndroidDevice.h"
#include "engine/ui/Clipboard.h"

namespace Telvo::APPFramework::Native {

namespace {

/// Protects `onPermissionCallback`, since the results of permission requests arrive on other threads.
std::mutex g_callbackLock;
PermissionCallback onPermissionCallback;

}  // namespace

void DeviceBase::SetPermissionCallback(PermissionCallback callback) {
    std::lock_guard lock(g_callbackLock);
    onPermissionCallback = std::move(callback);
}

void DeviceBase::RunPermissionCallback(const PermissionResultData& result) {
    PermissionCallback callback;
    {
        std::lock_guard lock(g_callbackLock);
        callback = onPermissionCallback;
    }
    // The lock is released by now, so the callback may call SetPermissionCallback().
    if (callback) callback(result);
}

void DeviceInterface::OnCreated() {
    Owner().SurviveSceneLoads();
    RegiestDevice(std::make_shared<AndroidDevice>());
}

void DeviceInterface::RegiestDevice(std::shared_ptr<DeviceBase> device) {
    m_Device = std::move(device);
    m_Device->Init();
}

void DeviceInterface::CopyTextToClipboard(const std::string& text) { engine::ui::Clipboard::Set(text); }

}  // namespace Telvo::APPFramework::Native
