#pragma once

#include <atomic>
#include <cstdint>
#include <optional>
#include <string>

#include "client/framework/Singleton.h"
#include "engine/base/Event.h"
#include "engine/device/Java.h"

namespace Telvo::VR {

/// The signed-in account, as the account service's SDK reports it.
struct TesseraLoginModel {
    /// The account service's login cookie.
    std::string kavro;
    std::string displayName;
    std::string uid;
    std::string userAvatar;

    bool operator==(const TesseraLoginModel&) const = default;
};

/// Signs users in and out with the account service's SDK. First add event handlers and call Init(). Then call
/// Login(), or call GetDynamicPwdSMS() and LoginSMS() to sign in with a code that is sent by SMS. Main thread
/// only.
///
/// The SDK reports results on its own threads; the event handlers run on the main thread, in the next frame.
/// If an event has no handler when its result arrives, the result is dropped.
class TesseraManager : public Singleton<TesseraManager> {
public:
    /// An event whose Empty() can be called on any thread.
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

    /// Raised after each successful sign-in, with Login() or with LoginSMS().
    Handlers<const TesseraLoginModel&> OnLoginSucceed;
    /// Raised when the SMS with the sign-in code was sent.
    Handlers<> OnGetVerifyNumberSuccess;
    Handlers<int32_t, const std::string&> OnLoginFail;
    Handlers<> OnLogout;
    /// Raised when an error occurs during the sign-in by SMS. Arguments: whether to go back to the previous
    /// step, the error code, and the error text.
    Handlers<bool, int32_t, const std::string&> OnSMSError;
    /// Raised when the account service's SDK wants the user to confirm the sign-in by SMS.
    Handlers<> OnSendAuthSMS;
    Handlers<const std::string&> OnOAuthSuccess;
    Handlers<int32_t, const std::string&> OnOAuthFailure;

    /// The account that signed in last. Set by the login service. After a sign-in on a web page, only `kavro`
    /// is set, because the SDK isn't used for that.
    std::optional<TesseraLoginModel> PCLoginModel;

    /// Starts the account service's SDK. Only the first call has an effect. The last two arguments are
    /// ignored.
    void Init(const std::string& appId, const std::string& tpl, const std::string& appKey,
              const std::string& appName, const std::string& ssdkAppKey, const std::string& ssdkSecretKey);

    // If Init() hasn't been called, the functions below only log an error and return false, -1 or
    // std::nullopt.

    void Login();
    void GetDynamicPwdSMS(const std::string& phoneNum);
    void LoginSMS(const std::string& phoneNum, const std::string& captcha);
    bool IsLogin();
    void Logout();
    /// Returns std::nullopt if nobody is signed in.
    std::optional<TesseraLoginModel> GetLoginModel();
    /// Returns the id that the account service's SDK has given this device.
    std::optional<std::string> GetZid();
    int32_t GetGelKey();
    std::optional<std::string> GetGelValue();
    void LoadAccountCenter();
    void StopLooperLoginCheck();

private:
    friend class Singleton<TesseraManager>;
    TesseraManager() = default;

    engine::JavaObject MakeCallback();
    bool IsReady() const;

    bool inited = false;
    /// `passMgrAndroid` is the SDK's main object. It reports results to `androidPluginCallback`.
    engine::JavaObject passMgrAndroid, androidPluginCallback;
};

}  // namespace Telvo::VR
