#include "client/entrance/login/tessera/Account.h"

#include <algorithm>

#include "client/backend/Deployment.h"
#include "client/backend/HttpProtocol.h"
#include "client/core/GlobalData.h"
#include "client/core/Message.h"
#include "client/entrance/WebView.h"
#include "client/entrance/login/ILoginService.h"
#include "client/entrance/login/LoginRestAPI.h"
#include "client/framework/ServiceManager.h"

namespace Telvo::Zuzi::QEL::Login::Tessera {

using APPFramework::ServiceManager;
using VR::TesseraManager;
namespace Message = MetaCore::Message;

namespace {

void Send(EventType type, engine::Payload payload = {}) {
    ServiceManager::Get<ILoginService>()->EventCenter().Send(type, std::move(payload));
}

/// Requests the account id and token. This is the last step of every sign-in, also for visitors.
void FetchToken(bool anonymous) {
    const auto succeed = [anonymous] {
        MetaCore::GlobalData::Instance().isAnonymousLogin = anonymous;
        Send(EventType::OnLoginSucceed);
    };
    const auto fail = [](const std::string& failure) { Send(EventType::OnLoginFail, failure); };
    LoginRestAPI::Login(anonymous, succeed, fail);
}

}  // namespace

Account Account::self;

void Account::Init() {
    self.Connect(true);
    const std::string key = Deployment::Read().accountKey;
    TesseraManager::Instance().Init(APPID, TPL, key, APPNAME, "", "");
    Send(EventType::Init);
}

void Account::UnInit() {
    self.Connect(false);
    Send(EventType::UnInit);
}

void Account::Connect(bool on) {
    EventCenter& center = ServiceManager::Get<ILoginService>()->EventCenter();
    const EventListenerDel listener(this, &Account::OnLoginEvent);
    center.RemoveListener(listener);
    if (on) center.AddLisnter(listener);

    const auto connect = [this, on](auto& event, auto method) {
        event -= {this, method};
        if (on) event += {this, method};
    };
    TesseraManager& sdk = TesseraManager::Instance();
    connect(sdk.OnGetVerifyNumberSuccess, &Account::OnTesseraGetVerifyNumberSuccess);
    connect(sdk.OnLoginSucceed, &Account::OnTesseraLoginSucceed);
    connect(sdk.OnLoginFail, &Account::OnTesseraLoginFail);
    connect(sdk.OnLogout, &Account::OnTesseraLogout);
    connect(sdk.OnSMSError, &Account::OnTesseraSMSError);
    connect(sdk.OnSendAuthSMS, &Account::OnTesseraSendAuthSMS);
}

void Account::Login() {
    engine::LogInfo("[Vask] OnAccountLogin");
    TesseraManager::Instance().Login();
}

void Account::Logout() {
    LoginRestAPI::Stop();
    Send(EventType::Logout);
    TesseraManager::Instance().Logout();
}

// --- Requests from login windows

void Account::OnLoginEvent(EventType type, const engine::Payload& payload) {
    TesseraManager& sdk = TesseraManager::Instance();
    switch (type) {
        case EventType::AnonymousLogin:
            return FetchToken(true);
        case EventType::GetVerifyNumber:
            if (const auto* phoneNumber = payload.Get<std::string>()) sdk.GetDynamicPwdSMS(*phoneNumber);
            return;
        case EventType::VerifyNumberLogin:
            if (const auto info = payload.GetShared<Message::AccountVerifyNumberLoginInfo>())
                sdk.LoginSMS(info->phoneNumber, info->verifyNumber);
            return;
        case EventType::StopLooperLoginCheck:
            return sdk.StopLooperLoginCheck();
        case EventType::LoadAccountCenter:
            return sdk.LoadAccountCenter();
        default:
            return;
    }
}

// --- Responses from the SDK

void Account::OnTesseraGetVerifyNumberSuccess() { Send(EventType::OnGetVerifyNumberSuccessed); }

void Account::CompleteWebLogin() {
    const auto take = [](const std::vector<engine::WebCookie>& cookies) {
        const auto found = std::ranges::find(cookies, "ENKAVRO", &engine::WebCookie::name);
        if (found == cookies.end())
            return self.OnTesseraLoginFail(0, "The login page has set no login cookie");
        const std::string kavro = found->value;
        // Delete the cookie, because the next user may be somebody else.
        MetaEntrance::WebView::ClearWebViewCookie();
        self.OnSignedIn({.kavro = kavro}, true);
    };
    using RestApi::Protocol::HttpProtocol;
    engine::WebPage::GetCookies(engine::WebStore::Panels, HttpProtocol::VRFE_DOMAIN(), take);
}

void Account::OnSignedIn(const VR::TesseraLoginModel& model, bool fromWeb) {
    isWebViewLogin = fromWeb;
    TesseraManager::Instance().PCLoginModel = model;
    engine::LogInfo("[Vask] OnLoginSucceed: uid:{0}", model.uid);
    ServiceManager::Get<ILoginService>()->VerifyResult().Set(model.displayName, model.userAvatar, model.kavro,
                                                             isWebViewLogin, "", "");
    FetchToken(false);
}

void Account::OnTesseraLoginFail(int32_t code, const std::string& message) {
    engine::LogInfo("OnTesseraLoginFail {0} {1}", code, message);
    ServiceManager::Get<ILoginService>()->VerifyResult().Reset();
    Send(EventType::OnLoginFail, LoginError(code, message));
}

void Account::OnTesseraLogout() { Send(EventType::OnLogout); }

void Account::OnTesseraSMSError(bool needBack, int32_t code, const std::string& message) {
    Send(EventType::OnSMSError,
         std::make_shared<Message::SMSErrorInfo>(Message::SMSErrorInfo{needBack, code, message}));
}

void Account::OnTesseraSendAuthSMS() { Send(EventType::OnSendAuthSMS); }

}  // namespace Telvo::Zuzi::QEL::Login::Tessera
