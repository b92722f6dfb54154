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

engine::HttpCall MakeHttpCall(std::string& url, std::string& method, std::string& body,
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
    return Run(shared_from_this(), {MakeHttpCall(url, Method, param, reqHeaders, timeout),
                                    std::move(onSuccessed), std::move(onFailed), vrCookie, nullptr});
}

engine::Task<> RestApiManager::_http_stream(Text url, Text Method, Text param, engine::HttpHeaders reqHeaders,
                                            Protocol::HttpSucceeded onSuccessed,
                                            Protocol::HttpFailed onFailed, int timeout, bool vrCookie,
                                            Protocol::HttpReceived onRecv) {
    const auto handler = std::make_shared<StreamingDownloadHandlerScript>(std::move(onRecv));
    return Run(shared_from_this(),
               {MakeHttpCall(url, Method, param, reqHeaders, timeout), std::move(onSuccessed),
                std::move(onFailed), vrCookie, [handler](auto bytes) { handler->ReceiveData(bytes); }});
}

engine::Task<> RestApiManager::Run(std::shared_ptr<RestApiManager> self, Request request) {
    // Returns whether the user who made this request has signed out in the meantime. If so, the response is
    // dropped, even if the same user has signed in again.
    const auto hasSignedOut = [self, isOwn = request.vrCookie && !self->accountId.empty(),
                               user = self->m_userChanges] { return isOwn && user != self->m_userChanges; };
    if (request.onChunk) {
        request.onChunk = [hasSignedOut, take = std::move(request.onChunk)](std::string_view bytes) {
            if (!hasSignedOut()) take(bytes);
        };
    }
    std::shared_ptr<engine::HttpRequest> transfer;
    engine::HttpAnswer answer;
    try {
        self->AddHeaders(request);
        transfer = engine::HttpRequest::Send(std::move(request.call), std::move(request.onChunk));
    } catch (const engine::InvalidArgumentError& error) {
        answer.error = error.what();
    }
    if (transfer) {
        const std::time_t asked = NetUtils::Now();
        co_await transfer;
        answer = transfer->Answer();
        transfer.reset();
        NetUtils::ReadServerTime(answer.headers, asked);
    }
    if (hasSignedOut()) answer = {.error = "The user has signed out during the request"};
    if (!answer.Succeeded()) {
        if (request.onFailed) request.onFailed(answer.status, answer.error);
    } else if (request.onSuccessed) {
        request.onSuccessed(answer.status, answer.headers, engine::RepairUtf8(answer.body));
    }
}

void RestApiManager::AddHeaders(Request& request) const {
    // Never request a plain path: that would read a file on this device.
    if (!engine::Url::Parse(request.call.url))
        throw engine::InvalidArgumentError("The URL of the request isn't absolute");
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
