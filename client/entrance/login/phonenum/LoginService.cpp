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

/// Returns whether the back end still accepts the remembered account. `body`: its response to LOGIN_CHECK().
bool IsAccountAccepted(const std::string& body) {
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
    // CheckRememberedAccount() ignores its response if the count has changed by then.
    const int signInNumber = ++s_signInCount;
    Clean();
    if (!IsPlatformSupported()) return;

    const std::string accountId = ReadStored(Account::local_account_id);
    const std::string token = ReadStored(Account::local_token);
    if (accountId.empty())
        OpenWindow();
    else
        CheckRememberedAccount(accountId, token, signInNumber);
}

/// Asks the back end whether it still accepts the account. Then signs in or opens the login window.
/// `signInNumber`: the number of this sign-in.
void LoginService::CheckRememberedAccount(const std::string& accountId, const std::string& token,
                                          int signInNumber) {
    // The request below contains this account.
    RestApiManager::SetAccountId(accountId);
    RestApiManager::SetToken(token);
    const auto onChecked = [this, accountId, token, signInNumber](bool isAccepted) {
        // Ignore the response if there was another sign-in or sign-out meanwhile.
        const bool isOutdated = signInNumber != s_signInCount;
        if (isOutdated) return;
        engine::LogInfo("账号缓存检测{0} - {1}", isAccepted ? "成功" : "失败", accountId);
        if (isAccepted)
            Account::OnLoginSucceed(accountId, token);
        else
            OpenWindow();
    };
    const auto onResponse = [onChecked](int64_t, const engine::HttpHeaders&, const std::string& body) {
        onChecked(IsAccountAccepted(body));
    };
    const auto onFailure = [onChecked](int64_t, const std::string&) { onChecked(/*isAccepted=*/false); };
    constexpr int NoTimeout = 0;
    constexpr bool WithAccount = true;
    App::Instance()->StartTask(RestApiManager::_http(HttpProtocol::LOGIN_CHECK(), "GET", /*param=*/"",
                                                     /*reqHeaders=*/{}, onResponse, onFailure, NoTimeout,
                                                     WithAccount));
}

bool LoginService::IsLogin() { return Account::IsLogin(); }

void LoginService::Logout() {
    // Ignore the response to a running CheckRememberedAccount().
    ++s_signInCount;
    Account::Logout();
}

void LoginService::OpenWindow() {
    Clean();
    m_window = Utils::MakeWindow(App::IsVR() ? "UI/LoginWindow" : "UI/LoginWindowByPhoneNum");
    if (!m_window) return;
    m_eventCenter.AddLisnter({this, &LoginService::OnLoginEvent});
    m_eventCenter.Send(EventType::LoginUILoaded);  // for downloaded modules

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
    // Without a window, there is no listener to remove. Don't even try: during an event, listeners are
    // removed only at its end, so this could remove the listener of a window that opens meanwhile.
    if (!m_window) return;
    m_eventCenter.RemoveListener({this, &LoginService::OnLoginEvent});
    Utils::CloseWindow(m_window.Get());
}

}  // namespace Telvo::Zuzi::QEL::Login::PhoneNum
