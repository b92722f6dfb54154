#pragma once

#include "client/voice/chat/Session.h"
#include "client/voice/chat/SmartChatHandler.h"

namespace Telvo::Zuzi::QEL::AIChat {

/// A session with the smart-chat service. If the service answers with an image, the session waits until the
/// image is ready, and then reports the result.
class SmartChatSession : public Session<Protocol::ISmartChatSession> {
public:
    SmartChatSession();

    void SetSkillId(const std::string& value) override { Set(_skillId, "SkillId", value); }
    /// Stores the id, so that SessionId() returns it. It isn't sent to the service.
    void SetSessionId(const std::string& value) override { m_sessionId = value; }
    const std::string& SessionId() const { return m_sessionId; }
    void SetCustomUrl(const std::string& value) override { Set(_customUrl, "CustomUrl", value); }

    void Start() override;
    void TextChat(const std::string& content, const std::vector<std::string>& tags, const std::string& extra,
                  Received onRecv) override;
    void CancelChat() override { CancelRequest(); }

private:
    void Set(std::string& property, std::string_view name, const std::string& value);
    engine::Task<> DoTextChat(Core::ChatRequest request, Received onRecv);

    std::string _skillId, _customUrl, m_sessionId;
    std::optional<Core::SmartChatHandler> _handler;
};

}  // namespace Telvo::Zuzi::QEL::AIChat
