#include "client/entrance/MetaEntrance.h"

#include "client/framework/Loom.h"
#include "client/framework/ServiceManager.h"
#include "engine/base/Log.h"

namespace Telvo::Zuzi::QEL::MetaEntrance {

using APPFramework::ServiceManager;

void MetaEntrance::OnStarted() {
    ServiceManager::RegisterServiceStatic();
    _QelComponentsInit();
}

void MetaEntrance::_QelComponentsInit() {
    Owner().SurviveSceneLoads();
    EnableLog(false);
    VR::Loom::Current();
    eventManager = ServiceManager::Get<APPFramework::Protocol::IEventManager>();
    internalEventManager = ServiceManager::Get<APPFramework::Protocol::IInternalEventManager>();
}

void MetaEntrance::EnableLog(bool enable) { engine::Logger::Shared().SetEnabled(enable); }

}  // namespace Telvo::Zuzi::QEL::MetaEntrance
