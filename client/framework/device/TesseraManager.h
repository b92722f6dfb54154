#pragma once

#include <atomic>
#include <cstdint>
#include <optional>
#include <string>

#include "client/framework/Singleton.h"
#include "engine/base/Event.h"
#include "engine/device/Java.h"

namespace Telvo::VR {

/// The signed-in account, as the SDK reports it.
struct TesseraLoginModel {
    /// The account service's login cookie.
    std::string kavro;
    std::string displayName;
    std::string uid;
    std::string userAvatar;

    bool operator==(const TesseraLoginModel&) const = default;
};

/// The way to the account service's SDK. Add handlers, Init(), then sign in by Login(), or by
/// GetDynamicPwdSMS() and LoginSMS(). Main thread only.
///
/// The SDK answers on a thread of its own; the handlers hear of it a frame later. An answer for which nobody
/// listens when it comes is dropped.
class TesseraManager : public Singleton<TesseraManager> {
public:
    /// An event whose emptiness the SDK's thread may ask for.
    template <typename... Args>
    class Handlers {
    public:
        using Handler = typename engine::Event<Args...>::Handler;

        Handlers& operator+=(Handler handler) {
            m_event += std::move(handler);
            m_empty = m_event.Empty();
            return *this;
        }
        Handlers& operator-=(const Handler& handler) {
            m_event -= handler;
            m_empty = m_event.Empty();
            return *this;
        }
        bool Empty() const { return m_empty; }
        void Raise(const std::remove_cvref_t<Args>&... args) const { m_event.Raise(args...); }

    private:
        engine::Event<Args...> m_event;
        std::atomic<bool> m_empty{true};
    };

    /// By either way of signing in.
    Handlers<const TesseraLoginModel&> OnLoginSucceed;
    /// The code was sent to the phone.
    Handlers<> OnGetVerifyNumberSuccess;
    Handlers<int32_t, const std::string&> OnLoginFail;
    Handlers<> OnLogout;
    /// `needBack`, the code and the text; the flag asks to go back a step.
    Handlers<bool, int32_t, const std::string&> OnSMSError;
    /// The SDK wants the user to confirm by SMS.
    Handlers<> OnSendAuthSMS;
    Handlers<const std::string&> OnOAuthSuccess;
    Handlers<int32_t, const std::string&> OnOAuthFailure;

    /// The login service notes here who signed in without the SDK.
    std::optional<TesseraLoginModel> PCLoginModel;

    /// Only the first call counts. The last two aren't passed on.
    void Init(const std::string& appId, const std::string& tpl, const std::string& appKey,
              const std::string& appName, const std::string& ssdkAppKey, const std::string& ssdkSecretKey);

    // Before Init() they log an error and answer no, -1 or none.

    void Login();
    void GetDynamicPwdSMS(const std::string& phoneNum);
    void LoginSMS(const std::string& phoneNum, const std::string& captcha);
    bool IsLogin();
    void Logout();
    /// None while nobody is signed in.
    std::optional<TesseraLoginModel> GetLoginModel();
    /// What the SDK calls this device.
    std::optional<std::string> GetZid();
    int32_t GetGelKey();
    std::optional<std::string> GetGelValue();
    void LoadAccountCenter();
    void StopLooperLoginCheck();

private:
    friend class Singleton<TesseraManager>;
    TesseraManager() = default;

    engine::JavaObject MakeCallback();
    bool Ready() const;

    bool inited = false;
    engine::JavaObject passMgrAndroid, androidPluginCallback;
};

}  // namespace Telvo::VR
