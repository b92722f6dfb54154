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
        if (IsSignedIn()) return ReportUser("onLoginSuccess");
        Windows::CloseWindow(m_window.Get());
        m_window = Windows::MakeWindow("UI/LoginWindowByPhoneNum");
        VaskUI::Instance()->Open(m_window.Get());
    }
    void SendCode(const std::string& phone) {
        if (!IsMobileNumber(phone))
            return CallListener("onSMSError", false, WrongNumber, "The phone number is wrong");
        ShowMessage("【泰沃】您的验证码是 " + VerificationCode(phone));
        CallListener("onSMSGetDynamicPwdSuccess");
    }
    void LoginByCode(const std::string& phone, const std::string& code) {
        if (!IsMobileNumber(phone) || code != VerificationCode(phone))
            return CallListener("onSMSError", false, WrongCode, "The code is wrong");
        SavePhone(phone);
        HideMessage();
        // Close the window later, since the window itself may have called this function.
        engine::MainThreadQueue::Get().Queue(
            [window = std::exchange(m_window, nullptr)] { Windows::CloseWindow(window.Get()); });
        ReportUser("onSMSLoginSuccess");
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
    static constexpr const char* Remembered = "account-service";

    template <typename... Args>
    void CallListener(const char* method, const Args&... arguments) const {
        OnSdkThread([listener = m_listener, method, arguments...] { listener.Call(method, arguments...); });
    }
    void ReportUser(const char* method) const {
        CallListener(method, Cookie(), UserId(), Name(), std::string());
    }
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
    std::string DeriveId(const std::string& what, size_t digits) const {
        const std::string phone = Phone();
        return phone.empty() ? "" : engine::ToHex(engine::Sha256(what + " " + phone)).substr(0, digits);
    }
    /// Shows the message several times in a row, so that the user has time to type the code.
    void ShowMessage(const std::string& text) {
        constexpr double ToastSeconds = 3.1;
        HideMessage();
        m_message =
            engine::Tweens::Get().Repeat(nullptr, 0, ToastSeconds, 5, [text] { Tips::ShowTips(text); });
    }

    JavaObject m_listener;
    mutable std::mutex m_lock;
    /// Phone number of the signed-in user, or an empty string. Don't log it.
    std::string m_phone;
    engine::Ref<engine::SceneObject> m_window;
    engine::TweenHandle m_message;
};

JavaObject MakeManager() {
    const auto self = std::make_shared<AccountManager>();
    const auto act = [self](auto action) -> JavaObject::Method {
        return [self, action](const JavaArguments& with) {
            action(*self, with);
            return JavaValue();
        };
    };
    const auto tell = [self](auto get) -> JavaObject::Method {
        return [self, get](const JavaArguments&) { return JavaValue(get(*self)); };
    };
    using Self = AccountManager;
    using With = JavaArguments;
    return JavaObject(
        "com.telvo.tesserasdk.TesseraManager",
        {{"initFromOrbix", act([](Self& s, const With& with) { s.Start(with.At<JavaObject>(5)); })},
         {"loginFromOrbix", act([](Self& s, const With&) { s.Login(); })},
         {"getSMSDynamicPwdFromOrbix",
          act([](Self& s, const With& with) { s.SendCode(with.At<std::string>(0)); })},
         {"smsLoginFromOrbix", act([](Self& s, const With& with) {
              s.LoginByCode(with.At<std::string>(0), with.At<std::string>(1));
          })},
         {"logoutFromOrbix", act([](Self& s, const With&) { s.Logout(); })},
         {"loadAccountCenter", act([](Self&, const With&) {})},
         {"stopLooperLoginCheck", act([](Self& s, const With&) { s.HideMessage(); })},
         {"isLoginFromOrbix", tell([](const Self& s) { return s.IsSignedIn(); })},
         {"getKavro", tell([](const Self& s) { return s.Cookie(); })},
         {"getUid", tell([](const Self& s) { return s.UserId(); })},
         {"getDisplayName", tell([](const Self& s) { return s.Name(); })},
         {"getUserAvatar", tell([](const Self&) { return std::string(); })},
         {"getZid", tell([](const Self&) { return engine::Device::Get().UniqueId(); })},
         {"getGelKey", tell([](const Self&) { return int32_t{1}; })},
         {"getGelValue", tell([](const Self&) { return std::string("desktop"); })}});
}

}  // namespace

void ProvideAccount() {
    engine::java::RegisterClass("com.telvo.tesserasdk.TesseraManager",
                                {{"new", [](const JavaArguments&) { return JavaValue(MakeManager()); }}});
}

}  // namespace outside
