#include "client/entrance/Client.h"

#include "client/entrance/MetaEntrance.h"
#include "client/framework/Assembly.h"
#include "client/world/Assembly.h"
#include "engine/scene/FieldValues.h"

namespace Telvo::Zuzi::QEL {

void RegisterClient() {
    APPFramework::RegisterFrameworkTypes();
    engine::ComponentType::Register<MetaEntrance::MetaEntrance>();

    APPFramework::ServiceManager::AddAssembly(APPFramework::FrameworkServices());
    APPFramework::ServiceManager::AddAssembly(World::WorldServices());
}

}  // namespace Telvo::Zuzi::QEL
