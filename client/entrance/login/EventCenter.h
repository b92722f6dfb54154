#pragma once

#include <vector>

#include "engine/base/Delegate.h"
#include "engine/base/Describe.h"
#include "engine/scene/Payload.h"
#include "engine/scene/Task.h"

namespace Telvo::Zuzi::QEL::Login {

/// Events with which the login service, the login windows and the client's start communicate. The comment
/// behind an event describes its payload. Downloaded modules may use all of these events.
enum class EventType : int32_t {
    Init = 0,
    UnInit = 1,
    /// Signs the user in as a visitor, without an account.
    AnonymousLogin = 2,
    Logout = 3,
    LoginUILoaded = 4,  // Ref<SceneObject> of the window, or empty
    WebViewLoginSucceed = 5,
    OnWebViewLoginSucceed = 6,
    WebViewLoginFail = 7,
    OnWebViewLoginFail = 8,
    /// Requests a code, which the user gets by SMS.
    GetVerifyNumber = 9,  // the phone number, a std::string
    OnGetVerifyNumberSuccessed = 10,
    /// Signs in with the phone number and the code from the SMS.
    VerifyNumberLogin = 11,  // Message::AccountVerifyNumberLoginInfo
    OnSMSError = 12,         // Message::SMSErrorInfo
    /// The account service has sent the user an SMS with a link, which the user has to open to sign in.
    OnSendAuthSMS = 13,
    OnLoginSucceed = 14,
    OnLoginFail = 15,  // LoginError, the text of LoginRestAPI::LoginFailedFormat(), or empty
    OnLogout = 16,
    StopLooperLoginCheck = 17,
    LoadAccountCenter = 18,
};
BOOST_DESCRIBE_ENUM(EventType, Init, UnInit, AnonymousLogin, Logout, LoginUILoaded, WebViewLoginSucceed,
                    OnWebViewLoginSucceed, WebViewLoginFail, OnWebViewLoginFail, GetVerifyNumber,
                    OnGetVerifyNumberSuccessed, VerifyNumberLogin, OnSMSError, OnSendAuthSMS, OnLoginSucceed,
                    OnLoginFail, OnLogout, StopLooperLoginCheck, LoadAccountCenter)

/// Error code and message of the account SDK.
using LoginError = std::pair<int32_t, std::string>;

/// A listener for login events. Two listeners are equal if they call the same method of the same object, or
/// if one is a copy of the other.
using EventListenerDel = engine::Delegate<void(EventType, const engine::Payload&)>;

/// Passes events on to all listeners of a login service. Main thread only.
///
/// While an event is being delivered, listeners may add and remove listeners, which takes effect with the
/// next event. They may also send events, which are delivered one frame later.
///
///     const auto login = ServiceManager::Get<ILoginService>();
///     login->EventCenter().AddLisnter({this, &CheckLogin::OnLoginEvent});
class EventCenter {
public:
    EventCenter() = default;
    EventCenter(const EventCenter&) = delete;
    EventCenter& operator=(const EventCenter&) = delete;
    ~EventCenter() { m_sendTask.Stop(); }

    /// Adds a listener. A listener that is added twice gets every event twice.
    void AddLisnter(EventListenerDel listener);
    /// Removes the first listener that equals `listener`. Does nothing if there is none.
    void RemoveListener(const EventListenerDel& listener);
    void Send(EventType type, engine::Payload payload = {});

private:
    struct Event {
        EventType type;
        engine::Payload payload;
    };

    engine::Task<> SendQueuedEvents();

    std::vector<EventListenerDel> m_listeners;
    /// Whether an event is being delivered.
    bool m_isDelivering = false;
    /// What listeners have added, removed and sent while `m_isDelivering` was true.
    std::vector<EventListenerDel> m_addedListeners, m_removedListeners;
    std::vector<Event> m_queuedEvents;
    /// The task that delivers `m_queuedEvents`.
    engine::TaskHandle m_sendTask;
};

}  // namespace Telvo::Zuzi::QEL::Login
