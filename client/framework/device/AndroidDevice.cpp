#include "client/framework/device/AndroidDevice.h"

#include <algorithm>

#include "engine/base/Log.h"
#include "engine/render/Texture.h"

namespace Telvo::APPFramework::Native {

using engine::JavaArguments;
using engine::JavaObject;
using engine::JavaValue;

namespace {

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

const char* NameOf(PermissionType permission) {
    for (const auto& [type, name] : PERMISSION_NAMES) {
        if (type == permission) return name;
    }
    return nullptr;
}

}  // namespace

AndroidDevice::AndroidDevice()
    : permissionCallback("com.telvo.ostrel.PermissionCallback",
                         {{"onPermissionResult", [](const JavaArguments& with) {
                               onPermissionResult(with.At<std::string>(0), with.At<int32_t>(1));
                               return JavaValue();
                           }}}) {
    engine::CatchAndLog("Device", [this] {
        currentActivity = engine::java::CurrentActivity();
        currentActivity.Call("setPermissionCallback", permissionCallback);
    });
}

bool AndroidDevice::HasUserAuthorizedPermission(PermissionType permission) {
    const char* name = NameOf(permission);
    return name && currentActivity.Call<int32_t>("checkSelfPermission", name) == 0;
}

void AndroidDevice::RequestPermission(const std::vector<PermissionType>& permissions) {
    std::vector<std::string> names;
    for (const PermissionType permission : permissions) {
        const char* name = NameOf(permission);
        if (name && std::find(names.begin(), names.end(), name) == names.end()) names.emplace_back(name);
    }
    currentActivity.Call("requestPermission", names);
}

void AndroidDevice::onPermissionResult(const std::string& permission, int grantResult) {
    for (const auto& [type, name] : PERMISSION_NAMES) {
        if (permission == name) RunPermissionCallback({type, grantResult == 0});
    }
}

std::string AndroidDevice::SaveImageToGallery(const engine::Asset<engine::Texture>& texture2D,
                                              const std::string& title, const std::string& description) {
    const std::string png = texture2D->EncodePng();
    const auto bitmap = engine::java::CallStatic<JavaObject>(
        "android.graphics.BitmapFactory", "decodeByteArray", png, 0, static_cast<int32_t>(png.size()));
    const auto resolver = currentActivity.Call<JavaObject>("getContentResolver");
    return engine::java::CallStatic<std::string>("android.provider.MediaStore$Images$Media", "insertImage",
                                                 resolver, bitmap, title, description);
}

void AndroidDevice::ShowTosat(const std::string& text) {
    if (!currentActivity) return;
    const JavaObject show("java.lang.Runnable",
                          {{"run", [activity = currentActivity, text](const JavaArguments&) {
                                constexpr int32_t Short = 0;
                                engine::java::CallStatic<JavaObject>("android.widget.Toast", "makeText",
                                                                     activity, text, Short)
                                    .Call("show");
                                return JavaValue();
                            }}});
    currentActivity.Call("runOnUiThread", show);
}

int64_t AndroidDevice::GetFreeDiskSpace() {
    try {
        return currentActivity.Call<int64_t>("getFreeDiskSpace");
    } catch (const std::exception& error) {
        engine::LogInfo("getFreeDiskSpace:{0}", error.what());
        return 1024;
    }
}

}  // namespace Telvo::APPFramework::Native
