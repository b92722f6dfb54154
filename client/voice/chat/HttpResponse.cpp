#include "client/voice/chat/HttpResponse.h"

#include "engine/base/Errors.h"

namespace Telvo::Zuzi::QEL::AIChat::Core {

using RestApi::Protocol::RestApiManager;

engine::Task<ServiceAnswer> SendRequest(ServiceCall call) {
    ServiceAnswer answer;
    const auto succeeded = [&answer](int64_t, const engine::HttpHeaders&, const std::string& text) {
        answer.body = text;
    };
    const auto failed = [&answer](int64_t status, const std::string& error) {
        answer.error = error.empty() ? "No response, status " + engine::ToText(status) : error;
    };
    try {
        call.headers.Set("X-Qor-Signature", RestApiManager::GetSignature(call.url, call.method));
    } catch (const engine::InvalidArgumentError& error) {
        answer.error = error.what();
    }
    if (!answer.error.empty()) {
        co_await engine::NextFrame();
        co_return answer;
    }
    engine::Task<> request =
        call.onRecv ? RestApiManager::_http_stream(call.url, call.method, call.body, call.headers, succeeded,
                                                   failed, 0, call.cookie, call.onRecv)
                    : RestApiManager::_http(call.url, call.method, call.body, call.headers, succeeded, failed,
                                            0, call.cookie);
    co_await std::move(request);
    co_return answer;
}

}  // namespace Telvo::Zuzi::QEL::AIChat::Core
