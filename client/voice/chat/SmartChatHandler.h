#pragma once

#include <vector>

#include "client/voice/chat/IAIChatService.h"
#include "engine/scene/Task.h"

namespace Telvo::Zuzi::QEL::AIChat::Core {

struct ChatRequest {
    std::string content;
    std::vector<std::string> tags;
    /// A JSON object; any other text counts as an empty one.
    std::string extra;
};

/// Asks one skill of the smart-chat service. Where it asks is decided by the first request of each kind.
class SmartChatHandler {
public:
    using Result = Protocol::AIResult<Protocol::SmartChatResult>;

    SmartChatHandler(std::string skillId, std::string customUrl)
        : _skillId(std::move(skillId)), _customChatUrl(std::move(customUrl)) {}

    /// A picture comes without its address: CheckDrawTask() tells when it's there.
    engine::Task<Result> Chat(ChatRequest request, Protocol::ISmartChatSession::Received onRecv);
    /// None while the picture is being made.
    engine::Task<std::optional<Result>> CheckDrawTask(std::string taskId);

private:
    const std::string& ChatUrl();
    const std::string& StreamChatUrl();
    const std::string& CheckDrawUrl();

    std::string _skillId, _customChatUrl;
    std::string _chatUrl, _streamChatUrl, _checkDrawUrl;
};

/// Finds the events of a stream, however it is cut: each is "data:" and a JSON object.
class ChatEvents {
public:
    /// Calls `onEvent` with each object that ends in this text.
    void Add(std::string_view text, const std::function<void(const std::string& json)>& onEvent);
    /// The stream stopped inside an object.
    bool Unfinished() const { return m_depth > 0; }

private:
    void Search(char c);

    std::string m_event;
    /// How much of "data:" has been seen.
    size_t m_matched = 0;
    /// Of braces that are open.
    size_t m_depth = 0;
    bool m_inString = false, m_escaped = false;
};

}  // namespace Telvo::Zuzi::QEL::AIChat::Core
