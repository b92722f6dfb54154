#pragma once

#include "client/core/WorldSDK.h"
#include "client/core/session/NetworkManager.h"
#include "client/framework/Service.h"

// The three forms in which the facade passes the world service's results on.

namespace Telvo::Zuzi::QEL::MetaCore {

/// Throws a CoreException when another class serves the world.
inline QEL::World::WorldService& TheWorld() {
    if (const auto service = QELBase::Plugin::WorldSDK::Instance()) return *service;
    throw APPFramework::Core::CoreException("The world service is missing.");
}

/// The status alone, success or not.
inline auto Plain(NetworkManager::Answer answer) {
    return [answer = std::move(answer)](int32_t status, const auto&...) {
        answer(NetworkErrorCode(status), std::nullopt);
    };
}

/// A failure is answered with its status alone; with success, `go` gets the record and answers.
template <typename Answer, typename Go>
auto OnSuccess(Answer answer, Go go) {
    return [answer = std::move(answer), go = std::move(go)](int32_t status, const auto&... record) {
        if (status == 0) return go(record...);
        answer(NetworkErrorCode(status), {});
    };
}

/// Says what was wrong with a name: "[a,b]".
inline auto WithRefusedWords(NetworkManager::Answer answer) {
    return [answer = std::move(answer)](int32_t status, const auto& record) {
        if (status == 0) return answer(NetworkErrorCode::Success, std::nullopt);
        const bool any = record && record->SensitiveWords;
        answer(NetworkErrorCode(status),
               "[" + (any ? engine::Join(*record->SensitiveWords, ",") : std::string()) + "]");
    };
}

}  // namespace Telvo::Zuzi::QEL::MetaCore
