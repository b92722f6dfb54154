#pragma once

#include <string>

#include "client/backend/IRestApiManager.h"
#include "client/voice/chat/AIResult.h"
#include "engine/base/JsonMapping.h"

namespace Telvo::Zuzi::QEL::AIChat::Core {

/// The format of all responses from the AI services: an error code, a message and the data.
template <typename T>
struct HttpResponse {
    static constexpr const char* Success = "suc0000";

    std::string error_code, error_msg;
    T data;

    bool Succeeded() const { return error_code == Success; }
    Protocol::AIError Error() const { return {error_code, error_msg}; }

    /// Parses a response. If that fails, returns an error with an empty code.
    static HttpResponse Read(std::string_view text) {
        HttpResponse response;
        try {
            const engine::JsonData json = engine::JsonData::Parse(text);
            response.error_code = json.At("error_code").ToString();
            response.error_msg = json.GetValue("error_msg", "");
            if (response.Succeeded()) engine::ReadJson(json.At("data"), response.data);
        } catch (const engine::JsonError&) {
            // Don't use the exception's text: it may quote the response, which can contain what the user has
            // said.
            response.error_code.clear();
            response.error_msg = "Can't parse the response";
        }
        return response;
    }
};

/// One request to an AI service.
struct ServiceCall {
    std::string url, method = "POST", body;
    /// Headers to send in addition to the signature, which SendRequest() adds.
    engine::HttpHeaders headers;
    /// Whether to send the cookie that identifies the user. Set this only for our own servers.
    bool cookie = false;
    /// Optional callback that gets the response in pieces while it arrives. `ServiceAnswer::body` is then
    /// empty.
    RestApi::Protocol::HttpReceived onRecv;
};

struct ServiceAnswer {
    /// Error message if the request has failed, otherwise empty.
    std::string error;
    std::string body;
};

/// Signs and sends a request, and returns the response or an error message. Even if the request fails at
/// once, the result arrives in a later frame: by then, the caller has stored the task's handle and can stop
/// the task.
engine::Task<ServiceAnswer> SendRequest(ServiceCall call);

/// Sends a request and parses the response. If the transfer fails, returns an error with an empty code.
template <typename T>
engine::Task<HttpResponse<T>> FetchResponse(ServiceCall call) {
    const ServiceAnswer answer = co_await SendRequest(std::move(call));
    if (!answer.error.empty()) co_return HttpResponse<T>{.error_msg = answer.error};
    co_return HttpResponse<T>::Read(answer.body);
}

}  // namespace Telvo::Zuzi::QEL::AIChat::Core
