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

bool CheckLogin::IsRefusal(const std::string& failure) {
    try {
        const auto facts = engine::JsonData::Parse(failure);
        const int64_t status = facts.GetValue("status_code", int64_t{0});
        // A response with a success status (2xx) is a refusal only if its message is a JSON object: the
        // server sends most refusals like that.
        if (status / 100 == 2) return engine::JsonData::Parse(facts.GetValue("message", "")).IsObject();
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
    if (eventType == EventType::AnonymousLogin) m_asVisitor = true;
    if (eventType == EventType::OnLoginSucceed) {
        RemoveListener();
        m_error.Close();
        m_isDone = true;
        MetaEntrance::Instance()->errorTipsReal.clear();
        errorMessage.clear();
    } else if (eventType == EventType::OnLoginFail) {
        LoggerUtils::Log("Balcony: " + engine::EnumName(eventType), "RECTag");
        errorMessage.clear();
        if (const auto* error = data.Get<QEL::Login::LoginError>())
            errorMessage = error->second;
        else if (const auto* text = data.Get<std::string>())
            errorMessage = *text;
        // If the user tries again after a failed sign-in as a visitor, sign in as a visitor again. But if the
        // server has refused the visitor, let the user choose how to sign in.
        const bool asVisitor = std::exchange(m_asVisitor, false) && !IsRefusal(errorMessage);
        const auto again = [service = m_service, asVisitor] {
            if (asVisitor)
                service->EventCenter().Send(EventType::AnonymousLogin);
            else
                service->Login();
        };
        if (data.Empty())
            m_error.OpenClosed(again);
        else
            m_error.Open(errorMessage, again);
        LoggerUtils::LogError("[Vask] LoginFailed:" + MetaEntrance::Instance()->errorTipsReal);
    }
}

}  // namespace Telvo::Zuzi::QEL::MetaEntrance
