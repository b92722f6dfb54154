#include "client/entrance/login/phonenum/Account.h"

#include "client/backend/IRestApiManager.h"
#include "client/core/Message.h"
#include "client/entrance/login/ILoginService.h"
#include "client/framework/ServiceManager.h"
#include "engine/base/JsonData.h"
#include "engine/base/Log.h"
#include "engine/device/ProtectedStore.h"

namespace Telvo::Zuzi::QEL::Login::PhoneNum {

using RestApi::Protocol::RestApiManager;
namespace Message = MetaCore::Message;

namespace {

/// Error code that is reported if a response contains none or can't be read.
constexpr int32_t UnreadableAnswer = -1;

std::shared_ptr<ILoginService> Service() { return APPFramework::ServiceManager::Get<ILoginService>(); }

void Send(EventType type, engine::Payload payload = {}) {
    Service()->EventCenter().Send(type, std::move(payload));
}

void SendError(int32_t code, const std::string& message) {
    const Message::SMSErrorInfo error{.needBack = false, .resultCode = code, .resultMsg = message};
    Send(EventType::OnSMSError, std::make_shared<Message::SMSErrorInfo>(error));
}

/// Returns the error code in the response `body`; 0 means success.
int32_t ReadErrorCode(const std::string& body) {
    int32_t code = UnreadableAnswer;
    engine::CatchAndLog("Sign-in by phone",
                        [&] { code = engine::JsonData::Parse(body).At("error_code").AsInt(); });
    return code;
}

/// Remembers the account on this device, for the next start.
void StoreAccount(const std::string& accountId, const std::string& token) {
    engine::CatchAndLog("The account can't be remembered", [&] {
        engine::ProtectedStore::Get().Write(Account::local_account_id, accountId);
        engine::ProtectedStore::Get().Write(Account::local_token, token);
    });
}

}  // namespace

Account Account::s_instance;

void Account::Init() { Service()->EventCenter().AddLisnter({&s_instance, &Account::OnLoginEvent}); }

void Account::UnInit() { Service()->EventCenter().RemoveListener({&s_instance, &Account::OnLoginEvent}); }

void Account::OnLoginEvent(EventType type, const engine::Payload& payload) {
    if (type == EventType::GetVerifyNumber) {
        if (const auto* phoneNumber = payload.Get<std::string>()) RequestCode(*phoneNumber);
    } else if (type == EventType::VerifyNumberLogin) {
        if (const auto info = payload.GetShared<Message::AccountVerifyNumberLoginInfo>())
            VerifyCode(info->phoneNumber, info->verifyNumber);
    }
}

/// Lets the back end send a code to the user by SMS.
void Account::RequestCode(const std::string& phoneNumber) {
    const auto onAnswer = [](const std::string& body) {
        const int32_t code = ReadErrorCode(body);
        if (code == 0)
            Send(EventType::OnGetVerifyNumberSuccessed);
        else
            SendError(code, body);
    };
    const auto onFailed = [](int64_t status, int32_t, const std::string& text) {
        engine::LogError("OnGet VerifyNumber Failed obj == {0}", text);
        SendError(static_cast<int32_t>(status), text);
    };
    RestApiManager::SMSCodeLogin(phoneNumber, onAnswer, onFailed);
}

/// Signs the user in with the code from the SMS.
void Account::VerifyCode(const std::string& phoneNumber, const std::string& code) {
    const auto onFailed = [](int64_t status, int32_t reason, const std::string& text) {
        // The first event tells the login window why the sign-in has failed. The second one is for
        // CheckLogin, which waits for the end of the sign-in.
        SendError(ReadErrorCode(text), text);
        Send(EventType::OnLoginFail);
        engine::LogError("OnVerifyFailed resoCode == {0} respVal == {1} obj == {2}", status, reason, text);
    };
    RestApiManager::VerifySMSCodeLogin(phoneNumber, code, &Account::OnLoginSucceed, onFailed);
}

void Account::OnLoginSucceed(const std::string& accountId, const std::string& token) {
    Service()->VerifyResult().Set(/*name=*/"", /*avatar=*/"", /*cookie=*/"", /*fromWeb=*/false, accountId,
                                  token);
    Send(EventType::OnLoginSucceed);
    StoreAccount(accountId, token);
}

void Account::Logout() {
    // This event announces the sign-out. OnLogout reports that it's done.
    Send(EventType::Logout);
    // Forget the account, also on this device.
    Service()->VerifyResult().Reset();
    StoreAccount("", "");
    Send(EventType::OnLogout);
}

bool Account::IsLogin() {
    const VerifyResult& result = Service()->VerifyResult();
    return !result.vr_account_id.empty() && !result.vr_token.empty();
}

}  // namespace Telvo::Zuzi::QEL::Login::PhoneNum
