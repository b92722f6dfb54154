// Stand-in for the SDK of the account service.

#include <algorithm>
#include <mutex>

#include "client/entrance/login/Utils.h"
#include "client/entrance/windows/VaskUI.h"
#include "client/ui/tips/Tips.h"
#include "engine/base/Crypto.h"
#include "engine/device/Device.h"
#include "engine/device/Java.h"
#include "engine/device/ProtectedStore.h"
#include "engine/scene/Application.h"
#include "outside/sdk/Classes.h"
#include "outside/sdk/SdkThread.h"

namespace outside {

namespace {

using engine::JavaArguments;
using engine::JavaObject;
using engine::JavaValue;
using engine::ProtectedStore;
using Telvo::Vask::Internal::UI::VaskUI;
using Telvo::Zuzi::QEL::UI::Tips;
using Windows = Telvo::Zuzi::QEL::Login::Utils;

constexpr int32_t WrongNumber = 3, WrongCode = 30002;

bool IsMobileNumber(const std::string& phone) {
    const auto isDigit = [](char c) { return c >= '0' && c <= '9'; };
    return phone.size() == 11 && phone[0] == '1' && phone[1] >= '3' && std::ranges::all_of(phone, isDigit);
}

/// Returns the verification code for a phone number. It's always the number's last six digits, because this
/// stand-in can't send text messages.
std::string VerificationCode(const std::string& phone) { return phone.substr(phone.size() - 6); }

/// Signs the user in by phone number and code, and remembers the user. Login() opens a window for this. A
/// window of the client can also call SendCode() and LoginByCode() itself.
///
/// Use this class on the main thread. The listener is called on the SDK thread.
class AccountManager {
public:
    void Start(const JavaObject& listener) {
        m_listener = listener;
        engine::CatchAndLog("Account SDK",
                            [&] { SetPhone(ProtectedStore::Get().Read(Remembered).value_or("")); });
    }
    void Login() {
        if (IsSignedIn()) {
            ReportSignIn("onLoginSuccess");
            return;
        }
        // The window of an earlier call may still be open.
        Windows::CloseWindow(m_window.Get());
        m_window = Windows::MakeWindow("UI/LoginWindowByPhoneNum");
        VaskUI::Instance()->Open(m_window.Get());
    }
    /// Shows the code on the screen, in place of a text message.
    void SendCode(const std::string& phone) {
        if (!IsMobileNumber(phone)) {
            ReportError(WrongNumber, "The phone number is wrong");
            return;
        }
        ShowMessage("【泰沃】您的验证码是 " + VerificationCode(phone));
        CallListener("onSMSGetDynamicPwdSuccess");  // the code was sent
    }
    void LoginByCode(const std::string& phone, const std::string& code) {
        const bool isCorrect = IsMobileNumber(phone) && code == VerificationCode(phone);
        if (!isCorrect) {
            ReportError(WrongCode, "The code is wrong");
            return;
        }
        // The stored number keeps the user signed in, also after a restart.
        SavePhone(phone);
        HideMessage();

        // Close the sign-in window later, because it may be the caller of this function.
        const engine::Ref<engine::SceneObject> window = m_window;
        m_window = nullptr;
        engine::MainThreadQueue::Get().Queue([window] { Windows::CloseWindow(window.Get()); });
        ReportSignIn("onSMSLoginSuccess");
    }
    void HideMessage() { m_message.Stop(); }
    void Logout() {
        SavePhone("");
        CallListener("onLogout");
    }

    // IsSignedIn(), Cookie(), UserId() and Name() may be called on any thread.

    bool IsSignedIn() const { return !Phone().empty(); }
    /// Returns the account's cookie, which is always the same for the same account.
    std::string Cookie() const { return DeriveId("cookie", 64); }
    std::string UserId() const { return DeriveId("user", 12); }
    std::string Name() const {
        const std::string phone = Phone();
        return phone.empty() ? "" : "用户" + phone.substr(phone.size() - 4);
    }

private:
    /// Name under which the signed-in user's phone number is stored.
    static constexpr const char* Remembered = "account-service";

    template <typename... Args>
    void CallListener(const char* method, const Args&... arguments) const {
        OnSdkThread([listener = m_listener, method, arguments...] { listener.Call(method, arguments...); });
    }
    /// Calls a method of the listener that gets the signed-in user's data.
    void ReportSignIn(const char* method) const {
        const std::string noAvatar;
        CallListener(method, Cookie(), UserId(), Name(), noAvatar);
    }
    void ReportError(int32_t code, const char* text) const {
        constexpr bool NeedBack = false;
        CallListener("onSMSError", NeedBack, code, text);
    }
    /// Remembers who is signed in. An empty number signs the user out.
    void SavePhone(const std::string& phone) {
        SetPhone(phone);
        engine::CatchAndLog("Account SDK", [&] {
            if (phone.empty())
                ProtectedStore::Get().Remove(Remembered);
            else
                ProtectedStore::Get().Write(Remembered, phone);
        });
    }
    void SetPhone(const std::string& phone) {
        std::lock_guard lock(m_lock);
        m_phone = phone;
    }
    std::string Phone() const {
        std::lock_guard lock(m_lock);
        return m_phone;
    }
    /// Calculates an id from the phone number. `purpose`: different for each kind of id.
    std::string DeriveId(const std::string& purpose, size_t digits) const {
        const std::string phone = Phone();
        if (phone.empty()) return "";
        return engine::ToHex(engine::Sha256(purpose + " " + phone)).substr(0, digits);
    }
    /// Shows the message several times in a row, so that the user has time to type the code.
    void ShowMessage(const std::string& text) {
        constexpr double Delay = 0, ToastSeconds = 3.1;
        constexpr int Times = 5;
        HideMessage();
        m_message = engine::Tweens::Get().Repeat(/*owner=*/nullptr, Delay, ToastSeconds, Times,
                                                 [text] { Tips::ShowTips(text); });
    }

    JavaObject m_listener;
    mutable std::mutex m_lock;
    /// Phone number of the signed-in user, or an empty string. Don't log it.
    std::string m_phone;
    engine::Ref<engine::SceneObject> m_window;
    /// Repeats the message with the code.
    engine::TweenHandle m_message;
};

/// Creates the Java object through which the client signs the user in and out.
JavaObject MakeManager() {
    const auto self = std::make_shared<AccountManager>();
    // Makes a Java method without a result. `action` gets the manager and the method's arguments.
    const auto command = [self](auto action) -> JavaObject::Method {
        return [self, action](const JavaArguments& arguments) {
            action(*self, arguments);
            return JavaValue();
        };
    };
    // Makes a Java method that returns the result of `action`, which gets the manager.
    const auto withResult = [self](auto action) -> JavaObject::Method {
        return [self, action](const JavaArguments&) { return JavaValue(action(*self)); };
    };
    using Self = AccountManager;
    return JavaObject(
        "com.telvo.tesserasdk.TesseraManager",
        // The last argument of "initFromOrbix" is the client's listener.
        {{"initFromOrbix",
          command([](Self& s, const JavaArguments& arguments) { s.Start(arguments.At<JavaObject>(5)); })},
         {"loginFromOrbix", command([](Self& s, const JavaArguments&) { s.Login(); })},
         {"getSMSDynamicPwdFromOrbix",
          command([](Self& s, const JavaArguments& arguments) { s.SendCode(arguments.At<std::string>(0)); })},
         {"smsLoginFromOrbix", command([](Self& s, const JavaArguments& arguments) {
              s.LoginByCode(arguments.At<std::string>(0), arguments.At<std::string>(1));
          })},
         {"logoutFromOrbix", command([](Self& s, const JavaArguments&) { s.Logout(); })},
         {"loadAccountCenter", command([](Self&, const JavaArguments&) {})},  // there is no account centre
         // The client calls this when its sign-in window closes.
         {"stopLooperLoginCheck", command([](Self& s, const JavaArguments&) { s.HideMessage(); })},
         {"isLoginFromOrbix", withResult([](const Self& s) { return s.IsSignedIn(); })},
         {"getKavro", withResult([](const Self& s) { return s.Cookie(); })},
         {"getUid", withResult([](const Self& s) { return s.UserId(); })},
         {"getDisplayName", withResult([](const Self& s) { return s.Name(); })},
         {"getUserAvatar", withResult([](const Self&) { return std::string(); })},
         {"getZid", withResult([](const Self&) { return engine::Device::Get().UniqueId(); })},
         {"getGelKey", withResult([](const Self&) { return int32_t{1}; })},
         {"getGelValue", withResult([](const Self&) { return std::string("desktop"); })}});
}

}  // namespace

void ProvideAccount() {
    engine::java::RegisterClass("com.telvo.tesserasdk.TesseraManager",
                                {{"new", [](const JavaArguments&) { return JavaValue(MakeManager()); }}});
}

}  // namespace outside
