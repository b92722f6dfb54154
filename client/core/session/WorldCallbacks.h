#pragma once

#include "client/core/WorldSDK.h"
#include "client/core/session/NetworkManager.h"
#include "client/framework/Service.h"

// Adapters that turn the NetworkManager's callbacks into callbacks for the world service.

namespace Telvo::Zuzi::QEL::MetaCore {

/// Returns the world service. Throws a CoreException if another class implements IWorldService.
inline QEL::World::WorldService& GetWorldService() {
    if (const auto service = QELBase::Plugin::WorldSDK::Instance()) return *service;
    throw APPFramework::Core::CoreException("The world service is missing.");
}

/// Returns a callback that passes only the status to `answer`.
inline auto StatusOnly(NetworkManager::Answer answer) {
    return [answer = std::move(answer)](int32_t status, const auto&...) {
        answer(NetworkErrorCode(status), std::nullopt);
    };
}

/// Returns a callback that passes the record to `go` after a success, and the status to `answer` after a
/// failure. `go` has to call `answer` itself.
template <typename Answer, typename Go>
auto OnSuccess(Answer answer, Go go) {
    return [answer = std::move(answer), go = std::move(go)](int32_t status, const auto&... record) {
        if (status == 0) return go(record...);
        answer(NetworkErrorCode(status), {});
    };
}

/// Returns a callback for requests that contain a character's name. It passes the status to `answer` and,
/// after a failure, also the forbidden words in the name: "[a,b]".
inline auto WithRefusedWords(NetworkManager::Answer answer) {
    return [answer = std::move(answer)](int32_t status, const auto& record) {
        if (status == 0) return answer(NetworkErrorCode::Success, std::nullopt);
        const bool any = record && record->SensitiveWords;
        answer(NetworkErrorCode(status),
               "[" + (any ? engine::Join(*record->SensitiveWords, ",") : std::string()) + "]");
    };
}

}  // namespace Telvo::Zuzi::QEL::MetaCore
