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

}  // namespace

WakeupService::WakeupService()
    : _wakeup(WakeupAndroid::IsAvailable() ? std::unique_ptr<IWakeup>(std::make_unique<WakeupAndroid>())
                                           : std::make_unique<WakeupDummy>()) {}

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
    const auto on = [host = std::move(host)](auto raise) -> JavaObject::Method {
        return [host, raise](const JavaArguments& with) {
            if (const auto held = host.lock()) raise(**held, with);
            return JavaValue();
        };
    };
    // The SDK also passes the recogniser's raw text as the last argument. It isn't used.
    return JavaObject(
        ListenerClass,
        {{"onStart", on([](WakeupEvents& events, const JavaArguments&) { events.OnWakeupStart.Raise(); })},
         {"onStop", on([](WakeupEvents& events, const JavaArguments&) { events.OnWakeupStop.Raise(); })},
         {"onSuccess", on([](WakeupEvents& events, const JavaArguments& with) {
              events.OnWakeupSuccess.Raise(with.At<std::string>(0));
          })},
         {"onError", on([](WakeupEvents& events, const JavaArguments& with) {
              events.OnWakeupError.Raise(with.At<int32_t>(0), with.At<std::string>(1));
          })}});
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
    _handle.reset();
    CallSdk("release", "release");
    _wakeupObject = {};
}

}  // namespace Telvo::Zuzi::QEL::Wakeup
