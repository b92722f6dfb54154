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

/// Runs `call`, which calls the SDK. Logs exceptions, with `logName` as the name of the operation.
template <typename Call>
void CatchAndLog(const char* logName, Call&& call) {
    try {
        call();
    } catch (const std::exception& error) {
        LoggerUtils::LogWarning(engine::Format("Wakeup {0} failed: {1}", logName, error.what()));
    }
}

std::unique_ptr<IWakeup> MakeRecogniser() {
    if (WakeupAndroid::IsAvailable()) return std::make_unique<WakeupAndroid>();
    return std::make_unique<WakeupDummy>();
}

using EventRaiser = void (*)(WakeupEvents& events, const JavaArguments& arguments);

/// Returns a method for the SDK's listener. It calls `raise` with its arguments, or does nothing if Release()
/// has destroyed the link to the events.
JavaObject::Method MakeListenerMethod(std::weak_ptr<EventLink> weakLink, EventRaiser raise) {
    return [weakLink = std::move(weakLink), raise](const JavaArguments& arguments) {
        if (const auto link = weakLink.lock()) raise(*link->events, arguments);
        return JavaValue();
    };
}

}  // namespace

WakeupService::WakeupService() : _wakeup(MakeRecogniser()) {}

bool WakeupAndroid::IsAvailable() { return engine::java::HasClass(SdkClass); }

/// Creates the SDK's recogniser. If that fails, logs the reason, and the wake word isn't recognised. Throws a
/// JavaError if there is no Android activity.
void WakeupAndroid::Init(const std::string& wakeupAppId) {
    // Release the previous recogniser first, or it keeps listening.
    Release();
    const auto context = engine::java::CurrentActivity().Call<JavaObject>("getApplicationContext");
    CatchAndLog("init", [&] {
        _handle = std::make_shared<EventLink>(EventLink{events});
        _wakeupObject = engine::java::New(SdkClass, context, wakeupAppId, MakeListener(_handle));
    });
}

/// Returns a listener for the SDK. The SDK calls it on its own thread, possibly even after Release().
JavaObject WakeupAndroid::MakeListener(std::weak_ptr<EventLink> link) {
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
    return JavaObject(ListenerClass, {{"onStart", MakeListenerMethod(link, onStart)},
                                      {"onStop", MakeListenerMethod(link, onStop)},
                                      {"onSuccess", MakeListenerMethod(link, onSuccess)},
                                      {"onError", MakeListenerMethod(link, onError)}});
}

template <typename... Args>
void WakeupAndroid::CallSdk(const char* logName, const char* method, const Args&... arguments) const {
    if (_wakeupObject) CatchAndLog(logName, [&] { _wakeupObject.Call(method, arguments...); });
}

void WakeupAndroid::WritePcm(std::span<const uint8_t> data, int32_t len) {
    if (data.empty() || len <= 0) return;
    CallSdk("write pcm", "offer", std::string(data.begin(), data.end()));
}

void WakeupAndroid::Release() {
    // Destroy the link to the events, so that the SDK's listener raises no more of them.
    _handle.reset();
    CallSdk(/*logName=*/"release", /*method=*/"release");
    _wakeupObject = {};
}

}  // namespace Telvo::Zuzi::QEL::Wakeup
