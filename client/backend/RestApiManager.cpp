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

/// `timeout`: in seconds.
engine::HttpCall MakeHttpCall(std::string url, std::string method, std::string body,
                              engine::HttpHeaders headers, int timeout) {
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
    /// Whether to send the signed-in account and its token.
    bool withLogin = false;
    /// Gets the response body piece by piece. May be null.
    engine::HttpRequest::ChunkHandler onChunk;
};

engine::Task<> RestApiManager::_http(Text url, Text method, Text body, engine::HttpHeaders headers,
                                     Protocol::HttpSucceeded onSuccessed, Protocol::HttpFailed onFailed,
                                     int timeout, bool withLogin) {
    Request request{
        .call = MakeHttpCall(std::move(url), std::move(method), std::move(body), std::move(headers), timeout),
        .onSuccessed = std::move(onSuccessed),
        .onFailed = std::move(onFailed),
        .withLogin = withLogin,
        .onChunk = nullptr};
    return Run(shared_from_this(), std::move(request));
}

engine::Task<> RestApiManager::_http_stream(Text url, Text method, Text body, engine::HttpHeaders headers,
                                            Protocol::HttpSucceeded onSuccessed,
                                            Protocol::HttpFailed onFailed, int timeout, bool withLogin,
                                            Protocol::HttpReceived onRecv) {
    // The handler passes on only whole characters, even if one arrives in two pieces.
    const auto handler = std::make_shared<StreamingDownloadHandlerScript>(std::move(onRecv));
    Request request{
        .call = MakeHttpCall(std::move(url), std::move(method), std::move(body), std::move(headers), timeout),
        .onSuccessed = std::move(onSuccessed),
        .onFailed = std::move(onFailed),
        .withLogin = withLogin,
        .onChunk = [handler](std::string_view bytes) { handler->ReceiveData(bytes); }};
    return Run(shared_from_this(), std::move(request));
}

/// Sends the request, and calls one of its callbacks.
engine::Task<> RestApiManager::Run(std::shared_ptr<RestApiManager> self, Request request) {
    const bool hasLogin = request.withLogin && !self->accountId.empty();
    // Returns whether the user who made this request has signed out in the meantime. If so, the response is
    // dropped, even if the same user has signed in again.
    const auto hasSignedOut = [self, hasLogin, changesAtStart = self->m_accountChanges] {
        return hasLogin && changesAtStart != self->m_accountChanges;
    };
    if (request.onChunk) {
        request.onChunk = [hasSignedOut, receive = std::move(request.onChunk)](std::string_view bytes) {
            if (!hasSignedOut()) receive(bytes);
        };
    }

    engine::HttpAnswer answer = co_await self->Send(request);
    if (hasSignedOut()) answer = {.error = "The user has signed out during the request"};
    if (answer.Succeeded()) {
        if (request.onSuccessed)
            request.onSuccessed(answer.status, answer.headers, engine::RepairUtf8(answer.body));
    } else {
        if (request.onFailed) request.onFailed(answer.status, answer.error);
    }
}

/// Sends the request and returns the response. If the URL or a header is invalid, returns the error without
/// sending anything. `request` must exist until the task ends.
engine::Task<engine::HttpAnswer> RestApiManager::Send(Request& request) const {
    std::shared_ptr<engine::HttpRequest> transfer;
    std::string error;
    try {
        PrepareRequest(request);
        transfer = engine::HttpRequest::Send(std::move(request.call), std::move(request.onChunk));
    } catch (const engine::InvalidArgumentError& invalid) {
        error = invalid.what();
    }
    if (!transfer) co_return engine::HttpAnswer{.error = error};

    // Each response also tells the servers' time. Signatures are only valid by that clock.
    const std::time_t sendTime = NetUtils::Now();
    co_await transfer;
    NetUtils::UpdateServerClock(transfer->Answer().headers, sendTime);
    co_return transfer->Answer();
}

/// Checks the URL, and adds the headers that every request needs. Throws an InvalidArgumentError if the URL
/// or a header is invalid.
void RestApiManager::PrepareRequest(Request& request) const {
    // Never request a plain path: that would read a file on this device.
    if (!engine::Url::Parse(request.call.url))
        throw engine::InvalidArgumentError("The URL of the request isn't absolute");

    engine::HttpHeaders& headers = request.call.headers;
    if (request.withLogin) headers.Set("Cookie", GetVRCookie());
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
