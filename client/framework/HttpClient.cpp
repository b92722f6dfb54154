#include "client/framework/HttpClient.h"

#include "engine/base/Text.h"
#include "engine/net/HttpRequest.h"

namespace Telvo::VR {

namespace {

/// Percent-encodes characters that an address can't contain. Keeps "%", "&" and "=", because callers may pass
/// encoded text.
std::string EscapeForbidden(const std::string& text) {
    return engine::PercentEncode(text, [](unsigned char c) { return c > ' ' && c < 0x7F && c != '#'; });
}

std::string Query(const HttpClient::Params& params) {
    std::string query;
    for (const auto& [key, value] : params) {
        if (key.empty()) continue;
        query += engine::Format("{0}{1}={2}", query.empty() ? "?" : "&", EscapeForbidden(key),
                                EscapeForbidden(value));
    }
    return query;
}

engine::Task<> Run(engine::HttpCall call, HttpClient::HttpCallBack onReturn,
                   HttpClient::HttpCallBack onError) {
    auto request = engine::HttpRequest::Send(std::move(call));
    co_await request;
    const engine::HttpAnswer answer = request->Answer();
    request.reset();
    const HttpClient::HttpCallBack& callback = answer.Succeeded() ? onReturn : onError;
    if (callback) callback(answer.Succeeded() ? answer.body : answer.error);
}

void Start(const std::string& url, engine::HttpCall call, int timeout, HttpClient::HttpCallBack onReturn,
           HttpClient::HttpCallBack onError) {
    if (url.empty()) {
        if (onError) onError(HttpClient::URLNULLERRORMESSAGE);
        return;
    }
    if (timeout > 0) call.timeout = std::chrono::seconds(timeout);
    HttpClient::Instance()->StartTask(Run(std::move(call), std::move(onReturn), std::move(onError)));
}

}  // namespace

void HttpClient::Get(const std::string& Url, const Params& Param, HttpCallBack OnReturn, HttpCallBack OnError,
                     int Timeout) {
    Start(Url, {.url = Url + Query(Param)}, Timeout, std::move(OnReturn), std::move(OnError));
}

void HttpClient::Post(const std::string& Url, const std::string& JsonParam, HttpCallBack OnReturn,
                      HttpCallBack OnError, int Timeout) {
    Start(
        Url,
        {.method = "POST", .url = Url, .headers = {{"Content-Type", "application/json"}}, .body = JsonParam},
        Timeout, std::move(OnReturn), std::move(OnError));
}

}  // namespace Telvo::VR
