#pragma once

#include "client/voice/chat/Session.h"
#include "client/voice/chat/SmartChatHandler.h"

namespace Telvo::Zuzi::QEL::AIChat {

/// Answers with a text, or with a picture that the service takes some time to make.
class SmartChatSession : public Session<Protocol::ISmartChatSession> {
public:
    SmartChatSession();

    void SetSkillId(const std::string& value) override { Set(_skillId, "SkillId", value); }
    /// Kept for callers; the service is told none.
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
