#include "client/voice/chat/HttpResponse.h"

#include "engine/base/Errors.h"

namespace Telvo::Zuzi::QEL::AIChat::Core {

using RestApi::Protocol::RestApiManager;

namespace {

/// Adds the signature to the request's headers. Returns an error message if the request can't be signed,
/// otherwise an empty text.
std::string AddSignature(ServiceCall& call) {
    try {
        call.headers.Set("X-Qor-Signature", RestApiManager::GetSignature(call.url, call.method));
        return "";
    } catch (const engine::InvalidArgumentError& error) {
        return error.what();
    }
}

}  // namespace

engine::Task<ServiceAnswer> SendRequest(ServiceCall call) {
    ServiceAnswer answer;
    answer.error = AddSignature(call);
    if (!answer.error.empty()) {
        // Return in a later frame: by then, the caller has stored the task's handle and can stop the task.
        co_await engine::NextFrame();
        co_return answer;
    }

    const auto onSuccess = [&answer](int64_t, const engine::HttpHeaders&, const std::string& text) {
        answer.body = text;
    };
    const auto onFailure = [&answer](int64_t status, const std::string& error) {
        answer.error = error.empty() ? "No response, status " + engine::ToText(status) : error;
    };
    constexpr int NoTimeout = 0;
    engine::Task<> request =
        call.onRecv ? RestApiManager::_http_stream(call.url, call.method, call.body, call.headers, onSuccess,
                                                   onFailure, NoTimeout, call.cookie, call.onRecv)
                    : RestApiManager::_http(call.url, call.method, call.body, call.headers, onSuccess,
                                            onFailure, NoTimeout, call.cookie);
    co_await std::move(request);
    co_return answer;
}

}  // namespace Telvo::Zuzi::QEL::AIChat::Core
