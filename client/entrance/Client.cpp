#include "client/entrance/Client.h"

#include "client/backend/Assembly.h"
#include "client/core/Assembly.h"
#include "client/entrance/MetaEntrance.h"
#include "client/entrance/MetaLogic.h"
#include "client/framework/Assembly.h"
#include "client/voice/Assembly.h"
#include "client/world/Assembly.h"
#include "engine/scene/FieldValues.h"

namespace Telvo::Zuzi::QEL {

void RegisterClient() {
    APPFramework::RegisterFrameworkTypes();
    MetaCore::RegisterCoreTypes();
    engine::ComponentType::Register<MetaEntrance::MetaEntrance>();
    engine::ComponentType::Register<MetaEntrance::MetaLogic>();

    APPFramework::ServiceManager::AddAssembly(APPFramework::FrameworkServices());
    APPFramework::ServiceManager::AddAssembly(RestApi::BackendServices());
    APPFramework::ServiceManager::AddAssembly(World::WorldServices());
    APPFramework::ServiceManager::AddAssembly(Rtc::VoiceServices());
}

}  // namespace Telvo::Zuzi::QEL
