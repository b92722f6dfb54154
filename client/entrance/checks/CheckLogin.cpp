#include "client/entrance/checks/CheckLogin.h"

#include "client/backend/HttpStatus.h"
#include "client/entrance/MetaEntrance.h"
#include "client/framework/LoggerUtils.h"
#include "client/framework/ServiceManager.h"
#include "engine/base/JsonData.h"

namespace Telvo::Zuzi::QEL::MetaEntrance {

using APPFramework::Utility::LoggerUtils;
using QEL::Login::EventType;
using QEL::Login::ILoginService;

namespace {

/// Returns the message of the event OnLoginFail; an empty text if it has none.
std::string MessageOf(const engine::Payload& data) {
    if (const auto* error = data.Get<QEL::Login::LoginError>()) return error->second;
    if (const auto* text = data.Get<std::string>()) return *text;
    return "";
}

}  // namespace

bool CheckLogin::IsRefusal(const std::string& failure) {
    try {
        const auto details = engine::JsonData::Parse(failure);
        const int64_t status = details.GetValue("status_code", int64_t{0});
        // The server sends most refusals with a success status (2xx). Other failures can have such a status,
        // too, but only a refusal has a JSON object as its message.
        const bool isSuccessStatus = status / 100 == 2;
        if (isSuccessStatus) return engine::JsonData::Parse(details.GetValue("message", "")).IsObject();
        return RestApi::Protocol::IsPermanentError(status);
    } catch (const engine::JsonError&) {
        return false;
    }
}

std::shared_ptr<CheckLogin> CheckLogin::Create() {
    const auto check = std::make_shared<CheckLogin>();
    check->m_service = APPFramework::ServiceManager::Get<ILoginService>();
    check->m_service->EventCenter().AddLisnter({check, &CheckLogin::OnLoginEvent});
    if (check->m_service->IsLogin())
        check->m_isDone = true;
    else
        check->m_service->Login();
    return check;
}

void CheckLogin::RemoveListener() {
    // weak_from_this() has expired if the destructor calls this function. In that case, the event center
    // removes the listener by itself.
    if (const auto self = weak_from_this().lock())
        m_service->EventCenter().RemoveListener({self, &CheckLogin::OnLoginEvent});
}

void CheckLogin::OnLoginEvent(EventType eventType, const engine::Payload& data) {
    LoggerUtils::Log("test login:" + engine::EnumName(eventType));
    switch (eventType) {
        case EventType::AnonymousLogin:
            // The user has chosen to enter without an account.
            m_isVisitorSignIn = true;
            break;
        case EventType::OnLoginSucceed:
            OnSuccess();
            break;
        case EventType::OnLoginFail:
            OnFailure(data);
            break;
        default:
            break;
    }
}

void CheckLogin::OnSuccess() {
    RemoveListener();
    m_error.Close();
    m_isDone = true;
    // Forget the messages about earlier failures.
    MetaEntrance::Instance()->errorTipsReal.clear();
    errorMessage.clear();
}

/// Shows why the sign-in has failed, and lets the user try again. `data` is empty if there is no message, for
/// example because the user has closed the login window.
void CheckLogin::OnFailure(const engine::Payload& data) {
    LoggerUtils::Log("Balcony: " + engine::EnumName(EventType::OnLoginFail), "RECTag");

    errorMessage = MessageOf(data);

    // A visitor who tries again stays a visitor, unless the server has refused that.
    const bool wasVisitor = m_isVisitorSignIn;
    m_isVisitorSignIn = false;
    const bool staysVisitor = wasVisitor && !IsRefusal(errorMessage);
    const auto tryAgain = [service = m_service, staysVisitor] {
        // AnonymousLogin signs a visitor in at once. Login() lets the user choose how to sign in.
        if (staysVisitor)
            service->EventCenter().Send(EventType::AnonymousLogin);
        else
            service->Login();
    };

    if (data.Empty())
        m_error.ShowNotSignedIn(tryAgain);
    else
        m_error.Open(errorMessage, tryAgain);
    // `errorTipsReal` is the reason if the developers' sandbox couldn't be reached, otherwise empty.
    LoggerUtils::LogError("[Vask] LoginFailed:" + MetaEntrance::Instance()->errorTipsReal);
}

}  // namespace Telvo::Zuzi::QEL::MetaEntrance
