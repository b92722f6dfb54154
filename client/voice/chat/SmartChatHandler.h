#pragma once

#include <vector>

#include "client/voice/chat/IAIChatService.h"
#include "engine/scene/Task.h"

namespace Telvo::Zuzi::QEL::AIChat::Core {

struct ChatRequest {
    std::string content;
    std::vector<std::string> tags;
    /// A JSON object as text. Invalid JSON counts as an empty object.
    std::string extra;
};

/// Client of the smart-chat service. Sends all questions to the same skill, a configuration of the service.
/// IAIChatService::IsInternalEnv() decides which URLs are used. Each URL is chosen when it's first needed,
/// and stays the same afterwards.
class SmartChatHandler {
public:
    using Result = Protocol::AIResult<Protocol::SmartChatResult>;

    SmartChatHandler(std::string skillId, std::string customUrl)
        : _skillId(std::move(skillId)), _customChatUrl(std::move(customUrl)) {}

    /// Sends a question and returns the answer. If `onRecv` is set, the answer arrives piece by piece, and
    /// `onRecv` gets the text so far each time. If the answer is an image, the result only has its `TaskId`.
    /// Call CheckDrawTask() with this id until the image is ready.
    engine::Task<Result> Chat(ChatRequest request, Protocol::ISmartChatSession::Received onRecv);
    /// Returns the URL of the image that the task `taskId` makes, or an error. Returns std::nullopt while the
    /// service is still making the image.
    engine::Task<std::optional<Result>> CheckDrawTask(std::string taskId);

private:
    const std::string& ChatUrl();
    const std::string& StreamChatUrl();
    const std::string& CheckDrawUrl();

    std::string _skillId, _customChatUrl;
    std::string _chatUrl, _streamChatUrl, _checkDrawUrl;
};

/// Finds the events in a text stream. Each event consists of "data:" and a JSON object. The stream may be cut
/// into pieces at any point.
class ChatEventParser {
public:
    /// Reads the next piece of the stream. Calls `onEvent` with each JSON object that ends in this piece.
    void Add(std::string_view text, const std::function<void(const std::string& json)>& onEvent);
    /// Returns whether the text so far ends in the middle of an object.
    bool IsUnfinished() const { return m_depth > 0; }

private:
    void SearchEvent(char c);
    void ReadString(char c);

    /// The text of the current JSON object so far.
    std::string m_event;
    /// Number of characters of "data:" that have been read in front of the next event.
    size_t m_matched = 0;
    /// The number of open braces.
    size_t m_depth = 0;
    /// Whether the next character belongs to a string in the object, and whether a backslash precedes it
    /// there.
    bool m_inString = false, m_escaped = false;
};

}  // namespace Telvo::Zuzi::QEL::AIChat::Core
