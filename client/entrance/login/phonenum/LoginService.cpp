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

/// Counts sign-ins and sign-outs: what was asked before the last one counts no more.
int s_turn = 0;

/// Empty when nothing is kept.
std::string Stored(const char* name) {
    std::string value;
    engine::Guarded("The remembered account can't be read",
                    [&] { value = engine::ProtectedStore::Get().Read(name).value_or(""); });
    return value;
}

bool SaysKnown(const std::string& body) {
    try {
        const engine::JsonData answer = engine::JsonData::Parse(body);
        const engine::JsonData* code = answer.IsObject() ? answer.GetValue("error_code") : nullptr;
        return code && code->IsString() && code->AsText() == "suc0000";
    } catch (const engine::JsonError& error) {
        engine::LogError("[TaskConfig] Exception Task Config message:{0}", error.what());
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
    const int turn = ++s_turn;
    Clean();
    if (App::Platform() < App::VR || App::Platform() > App::OSX) return;
    const std::string accountId = Stored(Account::local_account_id), token = Stored(Account::local_token);
    if (accountId.empty()) return OpenWindow();

    RestApiManager::SetAccountId(accountId);
    RestApiManager::SetToken(token);
    const auto onChecked = [this, accountId, token, turn](bool known) {
        if (turn != s_turn) return;
        engine::LogInfo("账号缓存检测{0} - {1}", known ? "成功" : "失败", accountId);
        if (known)
            Account::OnLoginSucceed(accountId, token);
        else
            OpenWindow();
    };
    App::Instance()->StartTask(RestApiManager::_http(
        HttpProtocol::LOGIN_CHECK(), "GET", "", {},
        [onChecked](int64_t, const engine::HttpHeaders&, const std::string& body) {
            onChecked(SaysKnown(body));
        },
        [onChecked](int64_t, const std::string&) { onChecked(false); }, 0, true));
}

bool LoginService::IsLogin() { return Account::IsLogin(); }

void LoginService::Logout() {
    ++s_turn;
    Account::Logout();
}

void LoginService::OpenWindow() {
    Clean();
    loginUIObject = Utils::MakeWindow(App::IsVR() ? "UI/LoginWindow" : "UI/LoginWindowByPhoneNum");
    if (!loginUIObject) return;
    m_eventCenter.AddLisnter({this, &LoginService::OnLoginEvent});
    m_eventCenter.Send(EventType::LoginUILoaded);
    if (App::IsVR()) loginUIObject->GetComponent<QEL::Login::Login>()->SetButtonMode(2);
    if (UI::UIManager::IsInstanceValid())
        UI::UIManager::Instance()->Open(loginUIObject.Get());
    else
        Vask::Internal::UI::VaskUI::Instance()->Open(loginUIObject.Get());
}

void LoginService::OnLoginEvent(EventType type, const engine::Payload&) {
    if (type == EventType::OnLoginSucceed) Clean();
}

void LoginService::Clean() {
    // During an event this would also take away a listener that is added after it.
    if (!loginUIObject) return;
    m_eventCenter.RemoveListener({this, &LoginService::OnLoginEvent});
    Utils::CloseWindow(loginUIObject.Get());
}

}  // namespace Telvo::Zuzi::QEL::Login::PhoneNum
