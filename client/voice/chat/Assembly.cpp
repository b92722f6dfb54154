#include "client/voice/chat/Assembly.h"

#include "client/framework/ServiceFetcher.h"
#include "client/voice/chat/AIChatService.h"
#include "client/voice/chat/ASRHelper.h"
#include "client/voice/lips/VoiceExpression.h"
#include "engine/scene/FieldValues.h"

namespace Telvo::Zuzi::QEL::AIChat {

class AIChatServiceFetcher
    : public APPFramework::Core::ServiceFetcher<Protocol::IAIChatService, AIChatService> {};

APPFramework::Assembly AIChatServices() {
    return APPFramework::Assembly::Of<AIChatServiceFetcher>("Telvo.Zuzi.QEL.AIChat");
}

void RegisterAIChatTypes() {
    engine::ComponentType::Register<MetaCore::ASRHelper>();
    engine::ComponentType::Register<LOM::Moxel::VoiceExpression>();
}

}  // namespace Telvo::Zuzi::QEL::AIChat
