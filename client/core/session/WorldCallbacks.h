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

/// Returns a callback that passes the record to `useRecord` after a success, and the status to `answer` after
/// a failure. `useRecord` has to call `answer` itself.
template <typename Answer, typename UseRecord>
auto OnSuccess(Answer answer, UseRecord useRecord) {
    return [answer = std::move(answer), useRecord = std::move(useRecord)](int32_t status,
                                                                          const auto&... record) {
        if (status == 0)
            useRecord(record...);
        else
            answer(NetworkErrorCode(status), /*result=*/{});
    };
}

/// Returns a callback for requests that contain the name of a role. It passes the status to `answer` and,
/// after a failure, also the forbidden words in the name: "[a,b]".
inline auto StatusAndForbiddenWords(NetworkManager::Answer answer) {
    return [answer = std::move(answer)](int32_t status, const auto& response) {
        if (status == 0) {
            answer(NetworkErrorCode::Success, std::nullopt);
            return;
        }
        const bool hasForbiddenWords = response && response->SensitiveWords;
        const std::string forbiddenWords =
            hasForbiddenWords ? engine::Join(*response->SensitiveWords, ",") : "";
        answer(NetworkErrorCode(status), "[" + forbiddenWords + "]");
    };
}

}  // namespace Telvo::Zuzi::QEL::MetaCore
