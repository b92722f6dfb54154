#include "client/scene/registry/Retry.h"

#include <stdexcept>

#include "client/backend/HttpStatus.h"
#include "client/scene/registry/Paths.h"
#include "engine/net/HttpRequest.h"
#include "engine/scene/Application.h"

namespace Telvo::Zuzi::QEL::SCSceneLoader {

namespace {

/// Sends one request and stores the response in `answer`. Returns whether another try may help.
engine::Task<bool> TryDownload(std::string url, engine::HttpAnswer* answer) {
    const auto request = engine::HttpRequest::Send({.url = url, .timeout = FileTimeout, .secureOnly = true});
    co_await request;
    *answer = request->Answer();
    const bool canRetry = !answer->Succeeded() && !RestApi::Protocol::IsPermanentError(answer->status);
    co_return canRetry;
}

}  // namespace

engine::Task<> Retry(std::function<engine::Task<bool>()> sendRequest) {
    // In seconds. Don't retry for long: a user who enters the space has to wait until this function has
    // ended.
    constexpr double Pause = 2, TimeLimit = 5;
    const engine::Clock& clock = engine::Application::Get().clock;
    const double deadline = clock.RealTime() + TimeLimit;
    while (true) {
        // Check the time before the request, so that there is a second try even if the first one takes longer
        // than `TimeLimit`.
        const bool isLastTry = clock.RealTime() > deadline;
        engine::Task<bool> request = sendRequest();
        const bool canRetry = co_await std::move(request);
        if (!canRetry || isLastTry) co_return;
        co_await engine::Seconds(Pause);
    }
}

engine::Task<std::string> DownloadWithRetry(std::string url) {
    engine::HttpAnswer answer;
    engine::Task<> requests = Retry([&] { return TryDownload(url, &answer); });
    co_await std::move(requests);
    if (!answer.Succeeded()) throw std::runtime_error(answer.error);
    co_return answer.body;
}

}  // namespace Telvo::Zuzi::QEL::SCSceneLoader
