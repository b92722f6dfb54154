#pragma once

#include <vector>

#include "engine/base/Delegate.h"
#include "engine/base/Describe.h"
#include "engine/scene/Payload.h"
#include "engine/scene/Task.h"

namespace Telvo::Zuzi::QEL::Login {

/// What providers, login windows and the start-up check tell each other. The payload stands behind each;
/// session modules may use any of them.
enum class EventType : int32_t {
    Init = 0,
    UnInit = 1,
    /// Somebody wants to enter without an account.
    AnonymousLogin = 2,
    Logout = 3,
    LoginUILoaded = 4,  // the window's Ref<SceneObject>, or none
    WebViewLoginSucceed = 5,
    OnWebViewLoginSucceed = 6,
    WebViewLoginFail = 7,
    OnWebViewLoginFail = 8,
    /// Asks for a code.
    GetVerifyNumber = 9,  // the phone number, a std::string
    OnGetVerifyNumberSuccessed = 10,
    /// Signs in with a code.
    VerifyNumberLogin = 11,  // Message::AccountVerifyNumberLoginInfo
    OnSMSError = 12,         // Message::SMSErrorInfo
    /// The account service has sent a link that the user has to open.
    OnSendAuthSMS = 13,
    OnLoginSucceed = 14,
    OnLoginFail = 15,  // LoginError, the text of LoginRestAPI::LoginFailedFormat, or none
    OnLogout = 16,
    StopLooperLoginCheck = 17,
    LoadAccountCenter = 18,
};
BOOST_DESCRIBE_ENUM(EventType, Init, UnInit, AnonymousLogin, Logout, LoginUILoaded, WebViewLoginSucceed,
                    OnWebViewLoginSucceed, WebViewLoginFail, OnWebViewLoginFail, GetVerifyNumber,
                    OnGetVerifyNumberSuccessed, VerifyNumberLogin, OnSMSError, OnSendAuthSMS, OnLoginSucceed,
                    OnLoginFail, OnLogout, StopLooperLoginCheck, LoadAccountCenter)

/// The account SDK's code and its text.
using LoginError = std::pair<int32_t, std::string>;

/// Two are equal when they name the same method of the same object, or when one is a copy of the other.
using EventListenerDel = engine::Delegate<void(EventType, const engine::Payload&)>;

/// Carries the events of one provider. Main thread only.
///
/// What a listener does to the list counts from the next event, and what it sends arrives a frame later:
///
///     const auto login = ServiceManager::Get<ILoginService>();
///     login->EventCenter().AddLisnter({this, &CheckLogin::OnLoginEvent});
class EventCenter {
public:
    EventCenter() = default;
    EventCenter(const EventCenter&) = delete;
    EventCenter& operator=(const EventCenter&) = delete;
    ~EventCenter() { dealBusy.Stop(); }

    /// One that is added twice hears everything twice.
    void AddLisnter(EventListenerDel listener);
    /// Removes the first equal one; none is no mistake.
    void RemoveListener(const EventListenerDel& listener);
    void Send(EventType type, engine::Payload payload = {});

private:
    struct Event {
        EventType type;
        engine::Payload payload;
    };

    engine::Task<> Drain();

    std::vector<EventListenerDel> eventLsns, busyAdds, busyRemoves;
    std::vector<Event> busySends;
    bool busy = false;
    engine::TaskHandle dealBusy;
};

}  // namespace Telvo::Zuzi::QEL::Login
