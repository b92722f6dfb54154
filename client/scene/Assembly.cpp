#include "client/scene/Assembly.h"

#include "client/framework/ServiceFetcher.h"
#include "client/scene/SCLauncher.h"
#include "client/scene/SCSceneManager.h"
#include "client/scene/streaming/PrefabHandlerManager.h"
#include "engine/scene/FieldValues.h"

namespace Telvo::Zuzi::QEL::SCSceneLoader {

class SCSceneManagerFetcher
    : public APPFramework::Core::ServiceFetcher<Protocol::ISCSceneManagerService, SCSceneManager> {};

void RegisterSceneTypes() {
    using engine::ComponentType;
    ComponentType::Register<SCLauncher>();
    ComponentType::Register<SCHttpProxy>();
    ComponentType::Register<SCComponentObject>();
    ComponentType::Register<VR::Vask::PrefabHandler>();
    ComponentType::Register<VR::Vask::PrefabHandlerManager>();
}

APPFramework::Assembly SceneServices() {
    return APPFramework::Assembly::Of<SCSceneManagerFetcher>("Telvo.Zuzi.QEL.SCSceneLoader");
}

}  // namespace Telvo::Zuzi::QEL::SCSceneLoader
