#include "client/framework/device/TesseraManager.h"

#include "client/framework/Loom.h"
#include "engine/base/Log.h"

namespace Telvo::VR {

using engine::JavaArguments;
using engine::JavaObject;
using engine::JavaValue;

namespace {

TesseraLoginModel ReadModel(const JavaArguments& with) {
    return {.kavro = with.At<std::string>(0),
            .displayName = with.At<std::string>(2),
            .uid = with.At<std::string>(1),
            .userAvatar = with.At<std::string>(3)};
}

/// Returns a Java method that raises an event on the main thread. `read` gets the method's arguments and
/// returns the event's arguments as a tuple.
template <typename Handlers, typename Read>
JavaObject::Method RaiseOnMainThread(const Handlers& handlers, Read read) {
    return [&handlers, read](const JavaArguments& with) {
        if (!handlers.Empty())
            Loom::QueueOnMainThread([&handlers, values = read(with)] {
                std::apply([&](const auto&... each) { handlers.Raise(each...); }, values);
            });
        return JavaValue();
    };
}

/// Returns a Java method that raises an event on the main thread, with the method's own arguments.
template <typename... Args>
JavaObject::Method RaiseOnMainThread(const TesseraManager::Handlers<Args...>& handlers) {
    return RaiseOnMainThread(handlers, [](const JavaArguments& with) {
        return [&]<size_t... I>(std::index_sequence<I...>) {
            return std::tuple<std::remove_cvref_t<Args>...>(with.At<std::remove_cvref_t<Args>>(I)...);
        }
        (std::index_sequence_for<Args...>());
    });
}

}  // namespace

JavaObject TesseraManager::MakeCallback() {
    const auto model = [](const JavaArguments& with) { return std::tuple(ReadModel(with)); };
    return JavaObject("com.telvo.tesserasdk.PluginCallback",
                      {{"onLoginSuccess", RaiseOnMainThread(OnLoginSucceed, model)},
                       {"onError", RaiseOnMainThread(OnLoginFail)},
                       {"onLogout", RaiseOnMainThread(OnLogout)},
                       {"onSMSGetDynamicPwdSuccess", RaiseOnMainThread(OnGetVerifyNumberSuccess)},
                       {"onSMSLoginSuccess", RaiseOnMainThread(OnLoginSucceed, model)},
                       {"onSMSError", RaiseOnMainThread(OnSMSError)},
                       {"onSendAuthSms", RaiseOnMainThread(OnSendAuthSMS)},
                       {"onOAuthSuccess", RaiseOnMainThread(OnOAuthSuccess)},
                       {"onOAuthFailure", RaiseOnMainThread(OnOAuthFailure)}});
}

void TesseraManager::Init(const std::string& appId, const std::string& tpl, const std::string& appKey,
                          const std::string& appName, const std::string&, const std::string&) {
    if (inited) return;
    androidPluginCallback = MakeCallback();
    passMgrAndroid = engine::java::New("com.telvo.tesserasdk.TesseraManager");
    const auto context = engine::java::CurrentActivity().Call<JavaObject>("getApplicationContext");
    passMgrAndroid.Call("initFromOrbix", appId, tpl, appKey, appName, context, androidPluginCallback);
    inited = true;
}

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
    return TesseraLoginModel{get("getKavro"), get("getDisplayName"), get("getUid"), get("getUserAvatar")};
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
