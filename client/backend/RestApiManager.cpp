#include "client/backend/RestApiManager.h"

#include "client/backend/IEnvironmentManager.h"
#include "client/backend/NetUtils.h"
#include "client/backend/StreamingDownloadHandlerScript.h"
#include "engine/base/Errors.h"
#include "engine/net/HttpRequest.h"
#include "engine/net/Url.h"

namespace Telvo::Zuzi::QEL::RestApi {

using APPFramework::ServiceManager;
using Environment::Protocol::IEnvironmentManager;
using Environment::Protocol::RunVersion;

namespace {

engine::HttpCall MakeCall(std::string& url, std::string& method, std::string& body,
                          engine::HttpHeaders& headers, int timeout) {
    return {.method = std::move(method),
            .url = std::move(url),
            .headers = std::move(headers),
            .body = std::move(body),
            .timeout = std::chrono::seconds(timeout)};
}

}  // namespace

struct RestApiManager::Request {
    engine::HttpCall call;
    Protocol::HttpSucceeded onSuccessed;
    Protocol::HttpFailed onFailed;
    bool vrCookie = false;
    engine::HttpRequest::ChunkHandler onChunk;
};

engine::Task<> RestApiManager::_http(Text url, Text Method, Text param, engine::HttpHeaders reqHeaders,
                                     Protocol::HttpSucceeded onSuccessed, Protocol::HttpFailed onFailed,
                                     int timeout, bool vrCookie) {
    return Run(shared_from_this(), {MakeCall(url, Method, param, reqHeaders, timeout), std::move(onSuccessed),
                                    std::move(onFailed), vrCookie, nullptr});
}

engine::Task<> RestApiManager::_http_stream(Text url, Text Method, Text param, engine::HttpHeaders reqHeaders,
                                            Protocol::HttpSucceeded onSuccessed,
                                            Protocol::HttpFailed onFailed, int timeout, bool vrCookie,
                                            Protocol::HttpReceived onRecv) {
    const auto handler = std::make_shared<StreamingDownloadHandlerScript>(std::move(onRecv));
    return Run(shared_from_this(),
               {MakeCall(url, Method, param, reqHeaders, timeout), std::move(onSuccessed),
                std::move(onFailed), vrCookie, [handler](auto bytes) { handler->ReceiveData(bytes); }});
}

engine::Task<> RestApiManager::Run(std::shared_ptr<RestApiManager> self, Request request) {
    // Whoever signs in next gets nothing of it, also when that is the same user.
    const auto isOthers = [self, isOwn = request.vrCookie && !self->accountId.empty(), user = self->m_users] {
        return isOwn && user != self->m_users;
    };
    if (request.onChunk) {
        request.onChunk = [isOthers, take = std::move(request.onChunk)](std::string_view bytes) {
            if (!isOthers()) take(bytes);
        };
    }
    std::shared_ptr<engine::HttpRequest> transfer;
    engine::HttpAnswer answer;
    try {
        self->Complete(request);
        transfer = engine::HttpRequest::Send(std::move(request.call), std::move(request.onChunk));
    } catch (const engine::InvalidArgumentError& error) {
        answer.error = error.what();
    }
    if (transfer) {
        const std::time_t asked = NetUtils::Now();
        co_await transfer;
        answer = transfer->Answer();
        transfer.reset();
        NetUtils::LearnTime(answer.headers, asked);
    }
    if (isOthers()) answer = {.error = "Its account has signed out"};
    if (!answer.Succeeded()) {
        if (request.onFailed) request.onFailed(answer.status, answer.error);
    } else if (request.onSuccessed) {
        request.onSuccessed(answer.status, answer.headers, engine::RepairUtf8(answer.body));
    }
}

void RestApiManager::Complete(Request& request) const {
    // A path alone would read a file of this device.
    if (!engine::Url::Parse(request.call.url))
        throw engine::InvalidArgumentError("The url is no absolute address");
    engine::HttpHeaders& headers = request.call.headers;
    if (request.vrCookie) headers.Set("Cookie", GetVRCookie());
    if (!tenantId.empty()) headers.Set("X-Zuzi-Tenant-Id", tenantId);
    headers.Set("stage", GetStage());
    if (!headers.Find("Content-Type")) headers.Set("Content-Type", "application/json");
}

RestApiManager::Text RestApiManager::GetVRCookie() const {
    return engine::Format("vr-account-id={0};X-telvovr-auth-token={1}", accountId, token);
}

RestApiManager::Text RestApiManager::GetStage() const {
    return ServiceManager::Get<IEnvironmentManager>()->Version() == RunVersion::DEVELOP ? "dev" : "online";
}

RestApiManager::Text RestApiManager::GetSignature(const Text& url, const Text& method) {
    return NetUtils::GetTelvoAuthentication(appId, appSecretId, url, method);
}

}  // namespace Telvo::Zuzi::QEL::RestApi
