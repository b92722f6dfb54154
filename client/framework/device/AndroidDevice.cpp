#include "client/framework/device/AndroidDevice.h"

#include <algorithm>

#include "engine/base/Log.h"
#include "engine/render/Texture.h"

namespace Telvo::APPFramework::Native {

using engine::JavaArguments;
using engine::JavaObject;
using engine::JavaValue;

namespace {

/// Value with which Android reports that a permission is granted.
constexpr int32_t PERMISSION_GRANTED = 0;

constexpr std::pair<PermissionType, const char*> PERMISSION_NAMES[] = {
    {PermissionType::AccessCoarseLocation, "android.permission.ACCESS_COARSE_LOCATION"},
    {PermissionType::ReadPhoneState, "android.permission.READ_PHONE_STATE"},
    {PermissionType::ReadExternalStorage, "android.permission.READ_EXTERNAL_STORAGE"},
    {PermissionType::WriteExternalStorage, "android.permission.WRITE_EXTERNAL_STORAGE"},
    {PermissionType::ReadAlbum, "android.permission.READ_EXTERNAL_STORAGE"},
    {PermissionType::WriteAlbum, "android.permission.WRITE_EXTERNAL_STORAGE"},
    {PermissionType::Microphone, "android.permission.RECORD_AUDIO"},
    {PermissionType::Camera, "android.permission.CAMERA"},
};

/// Returns Android's name for the permission, or null if the value isn't a PermissionType.
const char* AndroidNameOf(PermissionType permission) {
    for (const auto& [type, name] : PERMISSION_NAMES) {
        if (type == permission) return name;
    }
    return nullptr;
}

}  // namespace

/// Returns the Java object that receives the results of permission requests.
JavaObject AndroidDevice::MakePermissionCallback() {
    const auto onResult = [](const JavaArguments& arguments) {
        const auto permission = arguments.At<std::string>(0);  // Android's name, see PERMISSION_NAMES
        const auto grantResult = arguments.At<int32_t>(1);
        onPermissionResult(permission, grantResult);
        return JavaValue();  // the Java method returns nothing
    };
    return JavaObject("com.telvo.ostrel.PermissionCallback", {{"onPermissionResult", onResult}});
}

AndroidDevice::AndroidDevice() : permissionCallback(MakePermissionCallback()) {
    // If there is no activity, only log the error: functions that need it throw when they are called.
    engine::CatchAndLog("Device", [this] {
        currentActivity = engine::java::CurrentActivity();
        currentActivity.Call("setPermissionCallback", permissionCallback);
    });
}

bool AndroidDevice::HasUserAuthorizedPermission(PermissionType permission) {
    const char* name = AndroidNameOf(permission);
    return name && currentActivity.Call<int32_t>("checkSelfPermission", name) == PERMISSION_GRANTED;
}

void AndroidDevice::RequestPermission(const std::vector<PermissionType>& permissions) {
    std::vector<std::string> names;
    for (const PermissionType permission : permissions) {
        const char* name = AndroidNameOf(permission);
        if (!name) continue;  // not a PermissionType
        // Two of the permissions may have the same name on Android. Ask for it only once.
        const bool isListed = std::find(names.begin(), names.end(), name) != names.end();
        if (!isListed) names.emplace_back(name);
    }
    currentActivity.Call("requestPermission", names);
}

void AndroidDevice::onPermissionResult(const std::string& permission, int grantResult) {
    const bool isGranted = grantResult == PERMISSION_GRANTED;
    // Report the result for each of our permissions that has this name on Android.
    for (const auto& [type, name] : PERMISSION_NAMES) {
        if (permission == name) RunPermissionCallback({.permissionType = type, .success = isGranted});
    }
}

/// Saves the picture to the device's gallery, and returns the address of the saved picture.
std::string AndroidDevice::SaveImageToGallery(const engine::Asset<engine::Texture>& picture,
                                              const std::string& title, const std::string& description) {
    const std::string png = picture->EncodePng();
    constexpr int32_t Offset = 0;
    const auto size = static_cast<int32_t>(png.size());
    const auto bitmap = engine::java::CallStatic<JavaObject>("android.graphics.BitmapFactory",
                                                             "decodeByteArray", png, Offset, size);
    const auto resolver = currentActivity.Call<JavaObject>("getContentResolver");
    return engine::java::CallStatic<std::string>("android.provider.MediaStore$Images$Media", "insertImage",
                                                 resolver, bitmap, title, description);
}

void AndroidDevice::ShowTosat(const std::string& text) {
    if (!currentActivity) return;

    const auto showToast = [activity = currentActivity, text](const JavaArguments&) {
        constexpr int32_t ShortDuration = 0;
        const auto toast = engine::java::CallStatic<JavaObject>("android.widget.Toast", "makeText", activity,
                                                                text, ShortDuration);
        toast.Call("show");
        return JavaValue();  // the Java method returns nothing
    };
    // Android shows such messages ("toasts") only from its UI thread.
    const JavaObject runnable("java.lang.Runnable", {{"run", showToast}});
    currentActivity.Call("runOnUiThread", runnable);
}

int64_t AndroidDevice::GetFreeDiskSpace() {
    try {
        return currentActivity.Call<int64_t>("getFreeDiskSpace");
    } catch (const std::exception& error) {
        engine::LogInfo("getFreeDiskSpace:{0}", error.what());
        // The free space is unknown, so return almost none. Before an update, the client then asks the user
        // to free disk space.
        constexpr int64_t FallbackBytes = 1024;
        return FallbackBytes;
    }
}

}  // namespace Telvo::APPFramework::Native
