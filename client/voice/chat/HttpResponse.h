#pragma once

#include <string>

#include "client/backend/IRestApiManager.h"
#include "client/voice/chat/AIResult.h"
#include "engine/base/JsonMapping.h"

namespace Telvo::Zuzi::QEL::AIChat::Core {

/// What the AI services wrap around each answer.
template <typename T>
struct HttpResponse {
    static constexpr const char* Success = "suc0000";

    std::string error_code, error_msg;
    T data;

    bool Succeeded() const { return error_code == Success; }
    Protocol::AIError Error() const { return {error_code, error_msg}; }

    /// An answer that can't be read counts as an error without a code.
    static HttpResponse Read(std::string_view text) {
        HttpResponse response;
        try {
            const engine::JsonData json = engine::JsonData::Parse(text);
            response.error_code = json.At("error_code").ToString();
            response.error_msg = json.GetValue("error_msg", "");
            if (response.Succeeded()) engine::ReadJson(json.At("data"), response.data);
        } catch (const engine::JsonError&) {
            // Its text may quote the answer.
            response.error_code.clear();
            response.error_msg = "The answer can't be read";
        }
        return response;
    }
};

/// One request to an AI service.
struct ServiceCall {
    std::string url, method = "POST", body;
    /// Beside the signature.
    engine::HttpHeaders headers;
    /// Says who is signed in; for our own servers only.
    bool cookie = false;
    /// Gets the answer in pieces.
    RestApi::Protocol::HttpReceived onRecv;
};

struct ServiceAnswer {
    /// Empty when an answer came.
    std::string error;
    std::string body;
};

/// Signs and sends it. Takes a frame at least, so that whoever is told may stop it.
engine::Task<ServiceAnswer> Ask(ServiceCall call);

/// The same for an answer in one piece. A failed transfer counts as an error without a code.
template <typename T>
engine::Task<HttpResponse<T>> AskFor(ServiceCall call) {
    const ServiceAnswer answer = co_await Ask(std::move(call));
    if (!answer.error.empty()) co_return HttpResponse<T>{.error_msg = answer.error};
    co_return HttpResponse<T>::Read(answer.body);
}

}  // namespace Telvo::Zuzi::QEL::AIChat::Core
