#include "client/entrance/Client.h"

#include "client/entrance/MetaEntrance.h"
#include "client/framework/Assembly.h"
#include "engine/scene/FieldValues.h"

namespace Telvo::Zuzi::QEL {

void RegisterClient() {
    APPFramework::RegisterFrameworkTypes();
    engine::ComponentType::Register<MetaEntrance::MetaEntrance>();

    APPFramework::ServiceManager::AddAssembly(APPFramework::FrameworkServices());
}

}  // namespace Telvo::Zuzi::QEL
