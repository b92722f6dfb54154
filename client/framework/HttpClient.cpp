#include "client/framework/HttpClient.h"

#include "engine/base/Text.h"
#include "engine/net/HttpRequest.h"

namespace Telvo::VR {

namespace {

/// Percent-encodes characters that an address can't contain. Keeps "%", "&" and "=", because callers may pass
/// encoded text.
std::string EscapeForbidden(const std::string& text) {
    const auto isAllowed = [](unsigned char c) { return c > ' ' && c < 0x7F && c != '#'; };
    return engine::PercentEncode(text, isAllowed);
}

/// Returns the part of an address that contains the parameters, such as "?page=2&size=10". They may be
/// percent-encoded already, so only characters that an address can't contain are encoded.
std::string BuildQuery(const HttpClient::Params& params) {
    std::string query;
    for (const auto& [key, value] : params) {
        if (key.empty()) continue;
        const char* separator = query.empty() ? "?" : "&";
        query += engine::Format("{0}{1}={2}", separator, EscapeForbidden(key), EscapeForbidden(value));
    }
    return query;
}

/// Sends a request, and calls `onReturn` with the response's text or `onError` with the error.
engine::Task<> RunRequest(engine::HttpCall call, HttpClient::HttpCallBack onReturn,
                          HttpClient::HttpCallBack onError) {
    auto request = engine::HttpRequest::Send(std::move(call));
    co_await request;
    const engine::HttpAnswer answer = request->Answer();
    // `answer` is a copy, so the request needn't exist any more while a callback runs.
    request.reset();

    if (answer.Succeeded()) {
        if (onReturn) onReturn(answer.body);
    } else {
        if (onError) onError(answer.error);
    }
}

/// Starts a request as a task on the HttpClient. `baseUrl` is the address without parameters. If it's empty,
/// sends nothing and calls `onError`. `timeout` is in seconds; 0 or less means no timeout.
void StartRequest(const std::string& baseUrl, engine::HttpCall call, int timeout,
                  HttpClient::HttpCallBack onReturn, HttpClient::HttpCallBack onError) {
    // Don't check `call.url`: it may contain parameters even if the caller has passed no address.
    if (baseUrl.empty()) {
        if (onError) onError(HttpClient::URLNULLERRORMESSAGE);
        return;
    }
    if (timeout > 0) call.timeout = std::chrono::seconds(timeout);
    HttpClient::Instance()->StartTask(RunRequest(std::move(call), std::move(onReturn), std::move(onError)));
}

}  // namespace

void HttpClient::Get(const std::string& url, const Params& params, HttpCallBack onReturn,
                     HttpCallBack onError, int timeout) {
    engine::HttpCall call{.url = url + BuildQuery(params)};
    StartRequest(url, std::move(call), timeout, std::move(onReturn), std::move(onError));
}

void HttpClient::Post(const std::string& url, const std::string& json, HttpCallBack onReturn,
                      HttpCallBack onError, int timeout) {
    engine::HttpCall call{
        .method = "POST", .url = url, .headers = {{"Content-Type", "application/json"}}, .body = json};
    StartRequest(url, std::move(call), timeout, std::move(onReturn), std::move(onError));
}

}  // namespace Telvo::VR
