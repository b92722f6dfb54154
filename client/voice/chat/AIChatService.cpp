#include "client/voice/chat/AIChatService.h"

#include "client/voice/chat/AsrRealtimeSession.h"
#include "client/voice/chat/AsrStandardSession.h"
#include "client/voice/chat/SmartChatSession.h"
#include "client/voice/chat/TtsSession.h"

namespace Telvo::Zuzi::QEL::AIChat {

std::shared_ptr<Protocol::ISmartChatSession> AIChatService::NewSmartChatSession() {
    return std::make_shared<SmartChatSession>();
}

std::shared_ptr<Protocol::ITtsSession> AIChatService::NewTtsSession() {
    return std::make_shared<TtsSession>();
}

std::shared_ptr<Protocol::IAsrStandardSession> AIChatService::NewAsrStandardSession() {
    return std::make_shared<AsrStandardSession>();
}

std::shared_ptr<Protocol::IAsrRealtimeSession> AIChatService::NewAsrRealtimeSession() {
    return std::make_shared<AsrRealtimeSession>();
}

}  // namespace Telvo::Zuzi::QEL::AIChat
