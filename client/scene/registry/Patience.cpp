#include "client/scene/registry/Patience.h"

#include <chrono>
#include <stdexcept>

#include "client/backend/Refusal.h"
#include "client/scene/registry/Places.h"
#include "engine/net/HttpRequest.h"

namespace Telvo::Zuzi::QEL::SCSceneLoader {

engine::Task<> AskPatiently(std::function<engine::Task<bool>()> ask) {
    using Clock = std::chrono::steady_clock;
    constexpr double Pause = 2;
    // Whoever enters waits for the last of the answers.
    const auto end = Clock::now() + std::chrono::seconds(5);
    while (true) {
        engine::Task<bool> question = ask();
        const bool again = co_await std::move(question);
        if (!again || Clock::now() > end) co_return;
        co_await engine::Seconds(Pause);
    }
}

engine::Task<std::string> ReadPatiently(std::string url) {
    engine::HttpAnswer answer;
    const auto ask = [&]() -> engine::Task<bool> {
        const auto request =
            engine::HttpRequest::Send({.url = url, .timeout = FileLimit, .secureOnly = true});
        co_await request;
        answer = request->Answer();
        co_return !answer.Succeeded() && !RestApi::Protocol::IsRefusal(answer.status);
    };
    engine::Task<> question = AskPatiently(ask);
    co_await std::move(question);
    if (!answer.Succeeded()) throw std::runtime_error(answer.error);
    co_return answer.body;
}

}  // namespace Telvo::Zuzi::QEL::SCSceneLoader
