#include "client/scene/registry/Patience.h"

#include <stdexcept>

#include "client/backend/Refusal.h"
#include "client/scene/registry/Places.h"
#include "engine/net/HttpRequest.h"
#include "engine/scene/Application.h"

namespace Telvo::Zuzi::QEL::SCSceneLoader {

namespace {

/// Whether another try may help.
engine::Task<bool> Read(std::string url, engine::HttpAnswer* answer) {
    const auto request = engine::HttpRequest::Send({.url = url, .timeout = FileLimit, .secureOnly = true});
    co_await request;
    *answer = request->Answer();
    co_return !answer->Succeeded() && !RestApi::Protocol::IsRefusal(answer->status);
}

}  // namespace

engine::Task<> AskPatiently(std::function<engine::Task<bool>()> ask) {
    constexpr double Pause = 2, Limit = 5;
    const engine::Clock& clock = engine::Application::Get().clock;
    // Whoever enters waits for the last of the answers.
    const double end = clock.RealTime() + Limit;
    while (true) {
        // A dead line alone may take longer than that.
        const bool isLast = clock.RealTime() > end;
        engine::Task<bool> question = ask();
        const bool again = co_await std::move(question);
        if (!again || isLast) co_return;
        co_await engine::Seconds(Pause);
    }
}

engine::Task<std::string> ReadPatiently(std::string url) {
    engine::HttpAnswer answer;
    engine::Task<> question = AskPatiently([&] { return Read(url, &answer); });
    co_await std::move(question);
    if (!answer.Succeeded()) throw std::runtime_error(answer.error);
    co_return answer.body;
}

}  // namespace Telvo::Zuzi::QEL::SCSceneLoader
