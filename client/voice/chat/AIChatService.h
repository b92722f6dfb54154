#pragma once

#include "client/voice/chat/IAIChatService.h"

namespace Telvo::Zuzi::QEL::AIChat {

class AIChatService : public Protocol::IAIChatService {
public:
    bool IsInternalEnv() const override { return m_isInternalEnv; }
    void SetIsInternalEnv(bool value) override { m_isInternalEnv = value; }

    std::shared_ptr<Protocol::ISmartChatSession> NewSmartChatSession() override;
    std::shared_ptr<Protocol::ITtsSession> NewTtsSession() override;
    std::shared_ptr<Protocol::IAsrStandardSession> NewAsrStandardSession() override;
    std::shared_ptr<Protocol::IAsrRealtimeSession> NewAsrRealtimeSession() override;

private:
    bool m_isInternalEnv = false;
};

}  // namespace Telvo::Zuzi::QEL::AIChat
