#include "client/framework/device/TesseraManager.h"

#include "client/framework/Loom.h"
#include "engine/base/Log.h"

namespace Telvo::VR {

using engine::JavaArguments;
using engine::JavaObject;
using engine::JavaValue;

namespace {

/// Reads an account from the arguments of a Java method. They have the SDK's order: login cookie (`kavro`),
/// user id, display name, avatar.
TesseraLoginModel ReadModel(const JavaArguments& arguments) {
    return {.kavro = arguments.At<std::string>(0),
            .displayName = arguments.At<std::string>(2),
            .uid = arguments.At<std::string>(1),
            .userAvatar = arguments.At<std::string>(3)};
}

/// Returns the first arguments of a Java method, which must have the types `Args`, as a tuple.
template <typename... Args, size_t... Index>
std::tuple<Args...> ReadArguments([[maybe_unused]] const JavaArguments& arguments,
                                  std::index_sequence<Index...>) {
    return std::tuple<Args...>(arguments.At<Args>(Index)...);
}

/// Returns a Java method that raises an event on the main thread, or does nothing if the event has no
/// handlers. `readArguments` gets the method's arguments and returns the event's arguments as a tuple.
template <typename Event, typename Read>
JavaObject::Method RaiseOnMainThread(const Event& event, Read readArguments) {
    return [&event, readArguments](const JavaArguments& arguments) {
        if (!event.Empty()) {
            // Capturing the event by reference is safe: its TesseraManager is never destroyed.
            auto raiseEvent = [&event, values = readArguments(arguments)] {
                std::apply([&](const auto&... value) { event.Raise(value...); }, values);
            };
            Loom::QueueOnMainThread(std::move(raiseEvent));
        }
        return JavaValue();  // the Java method returns nothing
    };
}

/// Returns a Java method that raises an event on the main thread, with the method's own arguments.
template <typename... Args>
JavaObject::Method RaiseOnMainThread(const TesseraManager::Handlers<Args...>& event) {
    const auto readArguments = [](const JavaArguments& arguments) {
        return ReadArguments<std::remove_cvref_t<Args>...>(arguments, std::index_sequence_for<Args...>());
    };
    return RaiseOnMainThread(event, readArguments);
}

}  // namespace

/// Returns the Java object whose methods the SDK calls with its results. Each method raises one of the
/// events.
JavaObject TesseraManager::MakeCallback() {
    const auto readModel = [](const JavaArguments& arguments) { return std::tuple(ReadModel(arguments)); };
    return JavaObject("com.telvo.tesserasdk.PluginCallback",
                      {{"onLoginSuccess", RaiseOnMainThread(OnLoginSucceed, readModel)},
                       {"onError", RaiseOnMainThread(OnLoginFail)},
                       {"onLogout", RaiseOnMainThread(OnLogout)},
                       {"onSMSGetDynamicPwdSuccess", RaiseOnMainThread(OnGetVerifyNumberSuccess)},
                       {"onSMSLoginSuccess", RaiseOnMainThread(OnLoginSucceed, readModel)},
                       {"onSMSError", RaiseOnMainThread(OnSMSError)},
                       {"onSendAuthSms", RaiseOnMainThread(OnSendAuthSMS)},
                       {"onOAuthSuccess", RaiseOnMainThread(OnOAuthSuccess)},
                       {"onOAuthFailure", RaiseOnMainThread(OnOAuthFailure)}});
}

void TesseraManager::Init(const std::string& appId, const std::string& tpl, const std::string& appKey,
                          const std::string& appName, const std::string& /*ssdkAppKey*/,
                          const std::string& /*ssdkSecretKey*/) {
    if (inited) return;
    androidPluginCallback = MakeCallback();
    passMgrAndroid = engine::java::New("com.telvo.tesserasdk.TesseraManager");
    const auto context = engine::java::CurrentActivity().Call<JavaObject>("getApplicationContext");
    passMgrAndroid.Call("initFromOrbix", appId, tpl, appKey, appName, context, androidPluginCallback);
    inited = true;
}

/// Returns whether Init() has been called. Logs an error if not.
bool TesseraManager::IsReady() const {
    if (!inited) engine::LogError("Error: TesseraManager not inited");
    return inited;
}

void TesseraManager::Login() {
    if (IsReady()) passMgrAndroid.Call("loginFromOrbix", engine::java::CurrentActivity());
}

void TesseraManager::GetDynamicPwdSMS(const std::string& phoneNum) {
    if (IsReady()) passMgrAndroid.Call("getSMSDynamicPwdFromOrbix", phoneNum);
}

void TesseraManager::LoginSMS(const std::string& phoneNum, const std::string& captcha) {
    if (IsReady()) passMgrAndroid.Call("smsLoginFromOrbix", phoneNum, captcha);
}

bool TesseraManager::IsLogin() { return IsReady() && passMgrAndroid.Call<bool>("isLoginFromOrbix"); }

void TesseraManager::Logout() {
    if (IsReady()) passMgrAndroid.Call("logoutFromOrbix");
}

std::optional<TesseraLoginModel> TesseraManager::GetLoginModel() {
    if (!IsLogin()) return std::nullopt;

    const auto get = [this](const char* method) { return passMgrAndroid.Call<std::string>(method); };
    return TesseraLoginModel{.kavro = get("getKavro"),
                             .displayName = get("getDisplayName"),
                             .uid = get("getUid"),
                             .userAvatar = get("getUserAvatar")};
}

std::optional<std::string> TesseraManager::GetZid() {
    if (!IsReady()) return std::nullopt;
    return passMgrAndroid.Call<std::string>("getZid");
}

int32_t TesseraManager::GetGelKey() { return IsReady() ? passMgrAndroid.Call<int32_t>("getGelKey") : -1; }

std::optional<std::string> TesseraManager::GetGelValue() {
    if (!IsReady()) return std::nullopt;
    return passMgrAndroid.Call<std::string>("getGelValue");
}

void TesseraManager::LoadAccountCenter() {
    if (IsLogin()) passMgrAndroid.Call("loadAccountCenter");
}

void TesseraManager::StopLooperLoginCheck() {
    if (IsReady()) passMgrAndroid.Call("stopLooperLoginCheck");
}

}  // namespace Telvo::VR
