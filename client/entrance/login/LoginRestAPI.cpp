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

/// The running RequestToken().
engine::TaskHandle s_tokenRequest;

/// Requests the account id and the token with which the client logs in to the worlds. Stores them in the
/// service's VerifyResult(), and calls one of the callbacks.
engine::Task<> RequestToken(std::shared_ptr<ILoginService> service, bool anonymous, Done onSuccess,
                            Failed onFail) {
    /// Long enough for the two requests that LoginTelvoTessera() sends, one after the other. Without a
    /// timeout, the user would wait forever if the server accepts a request but never responds.
    constexpr double TimeoutSeconds = 16;
    struct Response {
        bool hasSucceeded = false;
        std::string accountId, token;
        /// The HTTP status and the reason of a failure.
        int64_t status = 0;
        std::string error;
    };
    const engine::AwaitableCallback<Response> callback;
    const auto onAccount = [callback](const std::string& accountId, const std::string& token) {
        callback({.hasSucceeded = true, .accountId = accountId, .token = token});
    };
    const auto onRefused = [callback](int64_t status, int32_t, const std::string& message) {
        callback({.status = status, .error = message});
    };
    RestApi::Protocol::RestApiManager::LoginTelvoTessera(LoginRestAPI::LoginRestAPICookie(), onAccount,
                                                         onRefused, anonymous);
    const std::optional<Response> result = co_await callback.WithTimeout(TimeoutSeconds);
    const Response response = result.value_or(Response{.error = "No response in time"});

    if (response.hasSucceeded) {
        service->VerifyResult().vr_account_id = response.accountId;
        service->VerifyResult().vr_token = response.token;
        if (onSuccess) onSuccess();
    } else if (onFail) {
        onFail(LoginRestAPI::LoginFailedFormat(response.status, RestApi::Protocol::RequestFailed,
                                               response.error,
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
    // Forget the last user's account until the response arrives.
    service->VerifyResult().vr_account_id.clear();
    service->VerifyResult().vr_token.clear();
    s_tokenRequest = APPFramework::Utility::App::Instance()->StartTask(
        RequestToken(service, anonymous, std::move(onSuccess), std::move(onFail)));
}

void LoginRestAPI::Stop() { s_tokenRequest.Stop(); }

std::string LoginRestAPI::LoginRestAPICookie() {
    const std::shared_ptr<ILoginService> service = Utils::Service();
    if (!service) return "";
    const VerifyResult& result = service->VerifyResult();
    // The account service's session cookie has another name if the user has signed in on a web page.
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
