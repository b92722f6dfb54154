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

Account Account::s_instance;

void Account::Init() {
    // If Init() is called twice, don't add the handlers twice.
    s_instance.RemoveHandlers();
    s_instance.AddHandlers();
    const std::string key = Deployment::Read().accountKey;
    TesseraManager::Instance().Init(APPID, TPL, key, APPNAME, /*ssdkAppKey=*/"", /*ssdkSecretKey=*/"");
    Send(EventType::Init);  // for downloaded modules
}

void Account::UnInit() {
    s_instance.RemoveHandlers();
    Send(EventType::UnInit);  // for downloaded modules
}

/// Starts to handle the requests from login windows and the responses from the account SDK.
void Account::AddHandlers() {
    ServiceManager::Get<ILoginService>()->EventCenter().AddLisnter({this, &Account::OnLoginEvent});

    TesseraManager& sdk = TesseraManager::Instance();
    sdk.OnGetVerifyNumberSuccess += {this, &Account::OnTesseraGetVerifyNumberSuccess};
    sdk.OnLoginSucceed += {this, &Account::OnTesseraLoginSucceed};
    sdk.OnLoginFail += {this, &Account::OnTesseraLoginFail};
    sdk.OnLogout += {this, &Account::OnTesseraLogout};
    sdk.OnSMSError += {this, &Account::OnTesseraSMSError};
    sdk.OnSendAuthSMS += {this, &Account::OnTesseraSendAuthSMS};
}

void Account::RemoveHandlers() {
    ServiceManager::Get<ILoginService>()->EventCenter().RemoveListener({this, &Account::OnLoginEvent});

    TesseraManager& sdk = TesseraManager::Instance();
    sdk.OnGetVerifyNumberSuccess -= {this, &Account::OnTesseraGetVerifyNumberSuccess};
    sdk.OnLoginSucceed -= {this, &Account::OnTesseraLoginSucceed};
    sdk.OnLoginFail -= {this, &Account::OnTesseraLoginFail};
    sdk.OnLogout -= {this, &Account::OnTesseraLogout};
    sdk.OnSMSError -= {this, &Account::OnTesseraSMSError};
    sdk.OnSendAuthSMS -= {this, &Account::OnTesseraSendAuthSMS};
}

void Account::Login() {
    engine::LogInfo("[Vask] OnAccountLogin");
    TesseraManager::Instance().Login();
}

void Account::Logout() {
    // A late response could sign the user in again.
    LoginRestAPI::Stop();
    Send(EventType::Logout);
    TesseraManager::Instance().Logout();
}

// --- Requests from login windows

void Account::OnLoginEvent(EventType type, const engine::Payload& payload) {
    TesseraManager& sdk = TesseraManager::Instance();
    switch (type) {
        case EventType::AnonymousLogin:
            FetchToken(/*anonymous=*/true);
            break;
        case EventType::GetVerifyNumber:
            if (const auto* phoneNumber = payload.Get<std::string>()) sdk.GetDynamicPwdSMS(*phoneNumber);
            break;
        case EventType::VerifyNumberLogin:
            if (const auto info = payload.GetShared<Message::AccountVerifyNumberLoginInfo>())
                sdk.LoginSMS(info->phoneNumber, info->verifyNumber);
            break;
        case EventType::StopLooperLoginCheck:
            sdk.StopLooperLoginCheck();
            break;
        case EventType::LoadAccountCenter:
            sdk.LoadAccountCenter();
            break;
        default:
            break;
    }
}

// --- Responses from the SDK

void Account::OnTesseraGetVerifyNumberSuccess() { Send(EventType::OnGetVerifyNumberSuccessed); }

void Account::CompleteWebLogin() {
    const auto onCookies = [](const std::vector<engine::WebCookie>& cookies) {
        const auto found = std::ranges::find(cookies, "ENKAVRO", &engine::WebCookie::name);
        if (found == cookies.end()) {
            s_instance.OnTesseraLoginFail(/*code=*/0, "The login page has set no login cookie");
            return;
        }
        const std::string sessionCookie = found->value;
        // Delete the cookie, because the next user may be somebody else.
        MetaEntrance::WebView::ClearWebViewCookie();
        s_instance.OnSignedIn({.kavro = sessionCookie}, /*fromWeb=*/true);
    };
    using RestApi::Protocol::HttpProtocol;
    engine::WebPage::GetCookies(engine::WebStore::Panels, HttpProtocol::VRFE_DOMAIN(), onCookies);
}

/// Stores the account, then requests the account id and the token for the worlds. `fromWeb`: whether the user
/// has signed in on a web page.
void Account::OnSignedIn(const VR::TesseraLoginModel& model, bool fromWeb) {
    isWebViewLogin = fromWeb;
    // Only downloaded modules read this.
    TesseraManager::Instance().PCLoginModel = model;
    engine::LogInfo("[Vask] OnLoginSucceed: uid:{0}", model.uid);
    // FetchToken() adds the account id and the token.
    ServiceManager::Get<ILoginService>()->VerifyResult().Set(model.displayName, model.userAvatar, model.kavro,
                                                             isWebViewLogin, /*accountId=*/"",
                                                             /*token=*/"");
    FetchToken(/*anonymous=*/false);
}

void Account::OnTesseraLoginFail(int32_t code, const std::string& message) {
    engine::LogInfo("OnTesseraLoginFail {0} {1}", code, message);
    ServiceManager::Get<ILoginService>()->VerifyResult().Reset();
    Send(EventType::OnLoginFail, LoginError(code, message));
}

void Account::OnTesseraLogout() { Send(EventType::OnLogout); }

void Account::OnTesseraSMSError(bool needBack, int32_t code, const std::string& message) {
    const Message::SMSErrorInfo error{.needBack = needBack, .resultCode = code, .resultMsg = message};
    Send(EventType::OnSMSError, std::make_shared<Message::SMSErrorInfo>(error));
}

void Account::OnTesseraSendAuthSMS() { Send(EventType::OnSendAuthSMS); }

}  // namespace Telvo::Zuzi::QEL::Login::Tessera
