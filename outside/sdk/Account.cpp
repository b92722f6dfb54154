// The account service's SDK.

#include <mutex>

#include "engine/base/Crypto.h"
#include "engine/device/Device.h"
#include "engine/device/Java.h"
#include "outside/sdk/Classes.h"
#include "outside/sdk/SdkThread.h"

namespace outside {

namespace {

using engine::JavaArguments;
using engine::JavaObject;
using engine::JavaValue;

constexpr int32_t WrongNumber = 101, WrongCode = 102;

/// Signs in at once: by itself as this device, by SMS as the phone. There is no network of phones here, so
/// the code for a number is its last six digits. Answers come on the SDK's thread.
class AccountManager : public std::enable_shared_from_this<AccountManager> {
public:
    void Start(const JavaObject& listener) {
        std::lock_guard lock(m_lock);
        m_listener = listener;
    }
    void Login() { SignIn("onLoginSuccess", "device " + engine::Device::Get().UniqueId(), "Guest"); }
    void SendCode(const std::string& phone) {
        if (phone.size() < 6)
            Answer("onSMSError", false, WrongNumber, "The phone number is wrong");
        else
            Answer("onSMSGetDynamicPwdSuccess");
    }
    void LoginByCode(const std::string& phone, const std::string& code) {
        if (phone.size() < 6 || code != phone.substr(phone.size() - 6))
            Answer("onSMSError", false, WrongCode, "The code is wrong");
        else
            SignIn("onSMSLoginSuccess", "phone " + phone, "User " + phone.substr(phone.size() - 4));
    }
    void Logout() {
        {
            std::lock_guard lock(m_lock);
            m_cookie.clear();
        }
        Answer("onLogout");
    }
    bool SignedIn() const { return !Cookie().empty(); }
    std::string Cookie() const {
        std::lock_guard lock(m_lock);
        return m_cookie;
    }
    std::string Name() const {
        std::lock_guard lock(m_lock);
        return m_name;
    }
    std::string User() const { return Cookie().substr(0, 12); }

private:
    template <typename... Args>
    void Answer(const char* method, const Args&... arguments) {
        std::lock_guard lock(m_lock);
        OnSdkThread([listener = m_listener, method, arguments...] { listener.Call(method, arguments...); });
    }
    /// One account has the same cookie each time.
    void SignIn(const char* method, const std::string& account, const std::string& name) {
        {
            std::lock_guard lock(m_lock);
            m_cookie = engine::ToHex(engine::Sha256(account));
            m_name = name;
        }
        Answer(method, Cookie(), User(), name, std::string());
    }

    mutable std::mutex m_lock;
    JavaObject m_listener;
    std::string m_cookie, m_name;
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
         {"stopLooperLoginCheck", act([](Self&, const With&) {})},
         {"isLoginFromOrbix", tell([](const Self& s) { return s.SignedIn(); })},
         {"getKavro", tell([](const Self& s) { return s.Cookie(); })},
         {"getUid", tell([](const Self& s) { return s.User(); })},
         {"getDisplayName", tell([](const Self& s) { return s.Name(); })},
         {"getUserAvatar", tell([](const Self&) { return std::string(); })},
         {"getZid", tell([](const Self&) { return engine::Device::Get().UniqueId(); })},
         {"getGelKey", tell([](const Self&) { return int32_t{1}; })},
         {"getGelValue", tell([](const Self&) { return std::string("desktop"); })}});
}

}  // namespace

void ProvideAccount() {
    engine::java::Provide("com.telvo.tesserasdk.TesseraManager",
                          {{"new", [](const JavaArguments&) { return JavaValue(MakeManager()); }}});
}

}  // namespace outside
