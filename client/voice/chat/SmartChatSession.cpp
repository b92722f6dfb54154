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

/// Sets one of the properties that can't change after Start(). `name` is its name in the log.
void SmartChatSession::Set(std::string& property, std::string_view name, const std::string& value) {
    if (_isStarted)
        Log(engine::Format("SmartChatSession {0} cannot change after start, ignore", name));
    else
        property = value;
}

/// Starts the session. Without a skill, reports an error instead.
void SmartChatSession::Start() {
    if (!CanStart()) return;
    if (_skillId.empty()) {
        Refuse(/*why=*/"SkillId is empty", /*operation=*/"Start", /*message=*/"Start failed, SkillId empty");
        return;
    }
    _isStarted = true;
    _handler.emplace(_skillId, _customUrl);
}

void SmartChatSession::TextChat(const std::string& content, const std::vector<std::string>& tags,
                                const std::string& extra, Received onRecv) {
    if (CanRequest()) Run(DoTextChat({content, tags, extra}, std::move(onRecv)));
}

/// Sends a question, and reports the answer when it's complete. Until then, `onRecv` gets the answer so far.
engine::Task<> SmartChatSession::DoTextChat(Core::ChatRequest request, Received onRecv) {
    Result result = co_await _handler->Chat(std::move(request), std::move(onRecv));

    const bool isImage = result.Data && result.Data->ImageResult;
    if (isImage) {
        // The service is still making the image. Ask for it once a second: until it's ready or has failed,
        // CheckDrawTask() returns null.
        const std::string taskId = result.Data->ImageResult->TaskId;
        std::optional<Result> imageResult;
        while (!imageResult) {
            co_await engine::Seconds(1);
            imageResult = co_await _handler->CheckDrawTask(taskId);
        }
        result = std::move(*imageResult);
    }
    Report(result);
}

}  // namespace Telvo::Zuzi::QEL::AIChat
