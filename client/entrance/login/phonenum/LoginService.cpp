#include "client/entrance/login/phonenum/LoginService.h"

#include "client/backend/HttpProtocol.h"
#include "client/backend/IRestApiManager.h"
#include "client/entrance/login/Utils.h"
#include "client/entrance/login/phonenum/Account.h"
#include "client/entrance/login/windows/Login.h"
#include "client/entrance/windows/VaskUI.h"
#include "client/framework/App.h"
#include "client/ui/UIManager.h"
#include "engine/base/JsonData.h"
#include "engine/device/ProtectedStore.h"

namespace Telvo::Zuzi::QEL::Login::PhoneNum {

using APPFramework::Utility::App;
using RestApi::Protocol::HttpProtocol;
using RestApi::Protocol::RestApiManager;

namespace {

/// Number of sign-ins and sign-outs so far. If this has changed since a request was sent, its response is
/// ignored.
int s_signInCount = 0;

/// Returns whether users can sign in on this platform.
bool IsPlatformSupported() {
    // App::Type lists the supported platforms from VR to OSX.
    return App::Platform() >= App::VR && App::Platform() <= App::OSX;
}

/// Returns the value `name` from the device's protected store; an empty text if there is none.
std::string ReadStored(const char* name) {
    std::string value;
    engine::CatchAndLog("The remembered account can't be read",
                        [&] { value = engine::ProtectedStore::Get().Read(name).value_or(""); });
    return value;
}

/// Reads the response to the request LOGIN_CHECK().
bool IsAccountKnown(const std::string& body) {
    try {
        const engine::JsonData answer = engine::JsonData::Parse(body);
        const engine::JsonData* code = answer.IsObject() ? answer.GetValue("error_code") : nullptr;
        return code && code->IsString() && code->AsText() == "suc0000";
    } catch (const engine::JsonError& error) {
        engine::LogError("The response about the remembered account can't be read: {0}", error.what());
        return false;
    }
}

}  // namespace

void LoginService::Init() { Account::Init(); }

void LoginService::UnInit() {
    if (const auto service = std::dynamic_pointer_cast<LoginService>(Utils::Service())) service->Clean();
    Account::UnInit();
}

void LoginService::Login() {
    const int signIn = ++s_signInCount;
    Clean();
    if (!IsPlatformSupported()) return;

    const std::string accountId = ReadStored(Account::local_account_id);
    const std::string token = ReadStored(Account::local_token);
    if (accountId.empty())
        OpenWindow();
    else
        CheckRememberedAccount(accountId, token, signIn);
}

void LoginService::CheckRememberedAccount(const std::string& accountId, const std::string& token,
                                          int signIn) {
    RestApiManager::SetAccountId(accountId);
    RestApiManager::SetToken(token);
    const auto onChecked = [this, accountId, token, signIn](bool isKnown) {
        const bool isOutdated = signIn != s_signInCount;
        if (isOutdated) return;
        engine::LogInfo("账号缓存检测{0} - {1}", isKnown ? "成功" : "失败", accountId);
        if (isKnown)
            Account::OnLoginSucceed(accountId, token);
        else
            OpenWindow();
    };
    const auto onResponse = [onChecked](int64_t, const engine::HttpHeaders&, const std::string& body) {
        onChecked(IsAccountKnown(body));
    };
    const auto onFailure = [onChecked](int64_t, const std::string&) { onChecked(false); };
    App::Instance()->StartTask(RestApiManager::_http(HttpProtocol::LOGIN_CHECK(), "GET", /*param=*/"",
                                                     /*reqHeaders=*/{}, onResponse, onFailure,
                                                     /*timeout=*/0, /*vrCookie=*/true));
}

bool LoginService::IsLogin() { return Account::IsLogin(); }

void LoginService::Logout() {
    ++s_signInCount;
    Account::Logout();
}

void LoginService::OpenWindow() {
    Clean();
    m_window = Utils::MakeWindow(App::IsVR() ? "UI/LoginWindow" : "UI/LoginWindowByPhoneNum");
    if (!m_window) return;
    m_eventCenter.AddLisnter({this, &LoginService::OnLoginEvent});
    m_eventCenter.Send(EventType::LoginUILoaded);

    constexpr int WithVisitorButton = 2;
    if (App::IsVR()) m_window->GetComponent<QEL::Login::Login>()->SetButtonMode(WithVisitorButton);

    if (UI::UIManager::IsInstanceValid())
        UI::UIManager::Instance()->Open(m_window.Get());
    else
        Vask::Internal::UI::VaskUI::Instance()->Open(m_window.Get());
}

void LoginService::OnLoginEvent(EventType type, const engine::Payload&) {
    if (type == EventType::OnLoginSucceed) Clean();
}

void LoginService::Clean() {
    // OpenWindow() adds the listener together with the window. Without a window, don't remove it: while an
    // event is being delivered, RemoveListener() takes effect later, and could remove the listener of the
    // next window.
    if (!m_window) return;
    m_eventCenter.RemoveListener({this, &LoginService::OnLoginEvent});
    Utils::CloseWindow(m_window.Get());
}

}  // namespace Telvo::Zuzi::QEL::Login::PhoneNum
