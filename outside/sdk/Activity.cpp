// Stand-ins for the Android activity in which the client runs, and for the few system classes that the client
// uses with it.

#include <sys/utsname.h>

#include <chrono>
#include <thread>

#include "client/ui/tips/Tips.h"
#include "engine/base/Crypto.h"
#include "engine/base/Log.h"
#include "engine/device/Device.h"
#include "engine/device/Files.h"
#include "engine/device/Folders.h"
#include "engine/device/Java.h"
#include "engine/scene/Application.h"
#include "outside/sdk/Classes.h"
#include "outside/sdk/SdkThread.h"

namespace outside {

namespace {

using engine::Device;
using engine::JavaArguments;
using engine::JavaObject;
using engine::JavaValue;
using Telvo::Zuzi::QEL::UI::Tips;

/// Android's value for a granted permission.
constexpr int32_t Granted = 0;

// The next two functions make Java methods that return a value.

JavaObject::Method Text(std::function<std::string()> get) {
    return [get = std::move(get)](const JavaArguments&) { return JavaValue(get()); };
}
JavaObject::Method Number(int32_t value) {
    return [value](const JavaArguments&) { return JavaValue(value); };
}

std::string KernelVersion() {
    utsname system{};
    return uname(&system) == 0 ? system.release : "";
}

/// Creates the stand-in for the Android activity, which tells the client about its device. It reports no
/// carrier and no wireless network, and grants every permission, because this is a desktop.
JavaObject MakeActivity() {
    JavaObject::Methods methods = {
        {"getModel", Text([] { return Device::Get().model; })},
        {"getManufacturer", Text([] { return std::string("Desktop"); })},
        {"getPhoneVersion", Text(KernelVersion)},
        {"getOAID", Text([] { return Device::Get().UniqueId(); })},  // an anonymous id of the device
        {"getRam", Text([] { return std::to_string(Device::Get().memoryMegabytes) + "MB"; })},
        {"getRomSpace", Text([] { return std::to_string(Device::Get().freeDiskSpace() >> 20) + "MB"; })},
        {"getCpuRate", Text([] { return std::to_string(std::thread::hardware_concurrency()) + " cores"; })},
        {"getVersionCode", Text([] { return std::to_string(Device::Get().applicationVersionCode); })},
        {"obtainWifiStrength", Number(0)},
        {"getOperatorStrength", Number(0)},
        {"checkSelfPermission", Number(Granted)},
        {"getFreeDiskSpace", [](const JavaArguments&) {
             return JavaValue(static_cast<int64_t>(Device::Get().freeDiskSpace()));
         }}};
    for (const char* unknown : {"getIMEI1", "getIMEI2", "getSSID", "getBSSID"})
        methods[unknown] = Text([] { return std::string(); });
    for (const char* part : {"getApplicationContext", "getContentResolver"})
        methods[part] = [part](const JavaArguments&) { return JavaValue(JavaObject(part, {})); };

    // The client's listener for granted permissions.
    const auto listener = std::make_shared<JavaObject>();
    methods["setPermissionCallback"] = [listener](const JavaArguments& arguments) {
        *listener = arguments.At<JavaObject>(0);
        return JavaValue();
    };
    methods["requestPermission"] = [listener](const JavaArguments& arguments) {
        for (const std::string& permission : arguments.At<std::vector<std::string>>(0)) {
            OnSdkThread([listener = *listener, permission] {
                listener.Call("onPermissionResult", permission, Granted);
            });
        }
        return JavaValue();
    };

    methods["runOnUiThread"] = [](const JavaArguments& arguments) {
        OnSdkThread([task = arguments.At<JavaObject>(0)] { task.Call("run"); });
        return JavaValue();
    };
    methods["installApk"] = [](const JavaArguments&) {
        engine::LogWarning("The client can't install applications on this system");
        return JavaValue();
    };
    methods["ExitApp"] = [](const JavaArguments&) {
        engine::MainThreadQueue::Get().Queue([] { engine::Application::Get().Quit(); });
        return JavaValue();
    };
    return JavaObject("com.telvo.ostrel.Activity", std::move(methods));
}

/// Saves a picture in the user's gallery and returns its address. The file is named after a hash of the
/// picture, not after the picture's title: a user has written the title, so it may be unusable as a name.
std::string SavePicture(const std::string& bytes) {
    const std::string path =
        engine::folders::Persistent() + "/Gallery/" + engine::ToHex(engine::Md5(bytes)) + ".png";
    engine::files::Write(path, bytes);
    return "file://" + path;
}

// --- Methods of Android's own classes

/// Toast.makeText(context, text, duration)
JavaValue MakeToast(const JavaArguments& arguments) {
    const auto show = [text = arguments.At<std::string>(1)](const JavaArguments&) {
        engine::MainThreadQueue::Get().Queue([text] { Tips::ShowTips(text); });
        return JavaValue();
    };
    return JavaValue(JavaObject("android.widget.Toast", {{"show", show}}));
}

/// BitmapFactory.decodeByteArray(bytes, offset, length). The bitmap keeps the bytes as they are, for
/// InsertImage().
JavaValue DecodeByteArray(const JavaArguments& arguments) {
    const auto allBytes = arguments.At<std::string>(0);
    const auto offset = static_cast<size_t>(arguments.At<int32_t>(1));
    const auto length = static_cast<size_t>(arguments.At<int32_t>(2));
    const std::string bytes = allBytes.substr(offset, length);
    return JavaValue(JavaObject("android.graphics.Bitmap", {{"bytes", Text([bytes] { return bytes; })}}));
}

/// Media.insertImage(resolver, bitmap, title, description)
JavaValue InsertImage(const JavaArguments& arguments) {
    const auto bitmap = arguments.At<JavaObject>(1);
    return JavaValue(SavePicture(bitmap.Call<std::string>("bytes")));
}

}  // namespace

void ProvideActivity() {
    const auto getActivity = [activity = MakeActivity()](const JavaArguments&) {
        return JavaValue(activity);
    };
    engine::java::RegisterClass("com.telvo.ostrel.Player", {{"currentActivity", getActivity}});
    engine::java::RegisterClass("android.widget.Toast", {{"makeText", MakeToast}});
    engine::java::RegisterClass("android.graphics.BitmapFactory", {{"decodeByteArray", DecodeByteArray}});
    engine::java::RegisterClass("android.provider.MediaStore$Images$Media", {{"insertImage", InsertImage}});
}

}  // namespace outside
