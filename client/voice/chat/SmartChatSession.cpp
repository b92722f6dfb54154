#include "client/voice/chat/SmartChatSession.h"

#include "engine/base/Text.h"

namespace Telvo::Zuzi::QEL::AIChat {

namespace {

constexpr SessionWords ChatWords = {.session = "SmartChatSession",
                                    .request = "TextChat",
                                    .cancel = "CancelChat",
                                    .running = "chat",
                                    .idle = "chat"};

}  // namespace

SmartChatSession::SmartChatSession() : Session(ChatWords) {}

void SmartChatSession::Set(std::string& property, std::string_view name, const std::string& value) {
    if (_isStarted)
        Log(engine::Format("SmartChatSession {0} cannot change after start, ignore", name));
    else
        property = value;
}

void SmartChatSession::Start() {
    if (!CanStart()) return;
    if (_skillId.empty()) {
        Refuse("SkillId is empty", "Start", "Start failed, SkillId empty");
        return;
    }
    _isStarted = true;
    _handler.emplace(_skillId, _customUrl);
}

void SmartChatSession::TextChat(const std::string& content, const std::vector<std::string>& tags,
                                const std::string& extra, Received onRecv) {
    if (CanRequest()) Run(DoTextChat({content, tags, extra}, std::move(onRecv)));
}

engine::Task<> SmartChatSession::DoTextChat(Core::ChatRequest request, Received onRecv) {
    Result result = co_await _handler->Chat(std::move(request), std::move(onRecv));
    if (result.Data && result.Data->ImageResult) {
        const std::string taskId = result.Data->ImageResult->TaskId;
        std::optional<Result> drawn;
        while (!drawn) {
            co_await engine::Seconds(1);
            drawn = co_await _handler->CheckDrawTask(taskId);
        }
        result = std::move(*drawn);
    }
    Report(result);
}

}  // namespace Telvo::Zuzi::QEL::AIChat
