#include "client/entrance/login/LoginRestAPI.h"

#include "client/backend/IRestApiManager.h"
#include "client/entrance/login/Utils.h"
#include "client/framework/App.h"
#include "engine/base/JsonData.h"
#include "engine/scene/AwaitableCallback.h"

namespace Telvo::Zuzi::QEL::Login {

namespace {

using Done = std::function<void()>;
using Failed = std::function<void(const std::string& failure)>;

engine::TaskHandle s_signIn;

engine::Task<> RequestToken(std::shared_ptr<ILoginService> service, bool anonymous, Done onSuccess,
                            Failed onFail) {
    /// Timeout for LoginTelvoTessera(), in seconds. It's long enough for the two requests that
    /// LoginTelvoTessera() sends, one after the other. Without a timeout, the user would wait forever if the
    /// server accepts a request but never responds.
    constexpr double AnswerLimit = 16;
    using Account = std::pair<std::string, std::string>;
    const engine::AwaitableCallback<std::optional<Account>, int64_t, std::string> answer;
    RestApi::Protocol::RestApiManager::LoginTelvoTessera(
        LoginRestAPI::LoginRestAPICookie(),
        [answer](const std::string& accountId, const std::string& token) {
            answer(Account(accountId, token), 0, "");
        },
        [answer](int64_t status, int32_t, const std::string& message) { answer({}, status, message); },
        anonymous);
    const auto got = co_await answer.WithTimeout(AnswerLimit);
    const auto [account, status, message] = got.value_or(std::tuple(std::nullopt, 0, "No response in time"));
    if (account) {
        std::tie(service->VerifyResult().vr_account_id, service->VerifyResult().vr_token) = *account;
        if (onSuccess) onSuccess();
    } else if (onFail) {
        onFail(LoginRestAPI::LoginFailedFormat(status, RestApi::Protocol::RequestFailed, message,
                                               anonymous ? "游客账号登录失败" : "账号登录失败"));
    }
}

}  // namespace

void LoginRestAPI::Login(bool anonymous, Done onSuccess, Failed onFail) {
    const std::shared_ptr<ILoginService> service = Utils::Service();
    if (!service) {
        if (onFail)
            onFail(LoginFailedFormat(0, RestApi::Protocol::RequestFailed, "There is no login service", ""));
        return;
    }
    Stop();
    service->VerifyResult().vr_account_id.clear();
    service->VerifyResult().vr_token.clear();
    s_signIn = APPFramework::Utility::App::Instance()->StartTask(
        RequestToken(service, anonymous, std::move(onSuccess), std::move(onFail)));
}

void LoginRestAPI::Stop() { s_signIn.Stop(); }

std::string LoginRestAPI::LoginRestAPICookie() {
    const std::shared_ptr<ILoginService> service = Utils::Service();
    if (!service) return "";
    const VerifyResult& result = service->VerifyResult();
    return (result.isWebKAVRO ? "ENKAVRO=" : "KAVRO=") + result.kavro;
}

std::string LoginRestAPI::LoginFailedFormat(int64_t status_code, int32_t error_code,
                                            const std::string& message, const std::string& error_tips) {
    engine::JsonData failure;
    failure["status_code"] = status_code;
    failure["error_code"] = error_code;
    failure["message"] = message;
    failure["error_tips"] = error_tips;
    return failure.Write();
}

}  // namespace Telvo::Zuzi::QEL::Login
