#include "client/entrance/loading/Assembly.h"

#include "client/entrance/loading/CarouseImage.h"
#include "client/entrance/loading/LoadingPanel.h"
#include "client/entrance/loading/LoadingService.h"
#include "client/entrance/loading/SceneLoadingManager.h"
#include "client/framework/ServiceFetcher.h"
#include "engine/scene/FieldValues.h"

namespace Telvo::Zuzi::QEL::Loading {

class LoadingServiceFetcher : public APPFramework::Core::ServiceFetcher<ILoadingService, LoadingService> {};

void RegisterLoadingTypes() {
    engine::ComponentType::Register<CarouseImage>();
    engine::ComponentType::Register<LoadingPanel>();
    engine::ComponentType::Register<SceneLoadingManager>();
}

APPFramework::Assembly LoadingServices() {
    return APPFramework::Assembly::Of<LoadingServiceFetcher>("Telvo.Zuzi.QEL.Loading");
}

}  // namespace Telvo::Zuzi::QEL::Loading
