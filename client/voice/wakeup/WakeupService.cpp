#include "client/voice/wakeup/WakeupService.h"

#include "client/framework/LoggerUtils.h"

namespace Telvo::Zuzi::QEL::Wakeup {

using APPFramework::Utility::LoggerUtils;
using engine::JavaArguments;
using engine::JavaObject;
using engine::JavaValue;

namespace {

constexpr const char* SdkClass = "com.telvo.oru.asrwakeup3.core.wakeup.MyWakeup";
constexpr const char* ListenerClass = "com.telvo.oru.asrwakeup3.core.wakeup.listener.IWakeupListener";

template <typename Call>
void CatchAndLog(const char* what, Call&& call) {
    try {
        call();
    } catch (const std::exception& error) {
        LoggerUtils::LogWarning(engine::Format("Wakeup {0} failed: {1}", what, error.what()));
    }
}

std::unique_ptr<IWakeup> MakeRecogniser() {
    if (WakeupAndroid::IsAvailable()) return std::make_unique<WakeupAndroid>();
    return std::make_unique<WakeupDummy>();
}

using EventRaiser = void (*)(WakeupEvents& events, const JavaArguments& arguments);

/// Returns a method for the SDK's listener, which calls `raise` with the method's arguments. After the
/// recogniser was released, `host` is empty and the method does nothing.
JavaObject::Method MakeListenerMethod(std::weak_ptr<std::shared_ptr<WakeupEvents>> host, EventRaiser raise) {
    return [host = std::move(host), raise](const JavaArguments& arguments) {
        if (const auto events = host.lock()) raise(**events, arguments);
        return JavaValue();
    };
}

}  // namespace

WakeupService::WakeupService() : _wakeup(MakeRecogniser()) {}

bool WakeupAndroid::IsAvailable() { return engine::java::HasClass(SdkClass); }

void WakeupAndroid::Init(const std::string& wakeupAppId) {
    // Release the previous recogniser first, or it keeps listening.
    Release();
    const auto context = engine::java::CurrentActivity().Call<JavaObject>("getApplicationContext");
    CatchAndLog("init", [&] {
        _handle = std::make_shared<Host>(events);
        _wakeupObject = engine::java::New(SdkClass, context, wakeupAppId, MakeListener(_handle));
    });
}

/// Returns a listener for the SDK. The SDK calls it on its own thread, possibly even after Release().
JavaObject WakeupAndroid::MakeListener(std::weak_ptr<Host> host) {
    const auto onStart = [](WakeupEvents& events, const JavaArguments&) { events.OnWakeupStart.Raise(); };
    const auto onStop = [](WakeupEvents& events, const JavaArguments&) { events.OnWakeupStop.Raise(); };
    // The SDK also passes the recogniser's raw text as the last argument of the next two. It isn't used.
    const auto onSuccess = [](WakeupEvents& events, const JavaArguments& arguments) {
        events.OnWakeupSuccess.Raise(/*wakeupWord=*/arguments.At<std::string>(0));
    };
    const auto onError = [](WakeupEvents& events, const JavaArguments& arguments) {
        events.OnWakeupError.Raise(/*errorCode=*/arguments.At<int32_t>(0),
                                   /*errorMsg=*/arguments.At<std::string>(1));
    };
    return JavaObject(ListenerClass, {{"onStart", MakeListenerMethod(host, onStart)},
                                      {"onStop", MakeListenerMethod(host, onStop)},
                                      {"onSuccess", MakeListenerMethod(host, onSuccess)},
                                      {"onError", MakeListenerMethod(host, onError)}});
}

template <typename... Args>
void WakeupAndroid::CallSdk(const char* what, const char* method, const Args&... arguments) const {
    if (_wakeupObject) CatchAndLog(what, [&] { _wakeupObject.Call(method, arguments...); });
}

void WakeupAndroid::WritePcm(std::span<const uint8_t> data, int32_t len) {
    if (data.empty() || len <= 0) return;
    CallSdk("write pcm", "offer", std::string(data.begin(), data.end()));
}

void WakeupAndroid::Release() {
    // Without the handle, the SDK's listener raises no more events.
    _handle.reset();
    CallSdk("release", "release");
    _wakeupObject = {};
}

}  // namespace Telvo::Zuzi::QEL::Wakeup
