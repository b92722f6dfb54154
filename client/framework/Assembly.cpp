#include "client/framework/Assembly.h"

#include "client/framework/App.h"
#include "client/framework/EventManager.h"
#include "client/framework/HttpClient.h"
#include "client/framework/Loom.h"
#include "client/framework/ServiceFetcher.h"
#include "client/framework/device/DeviceInterface.h"
#include "client/framework/modules/AssetsManager.h"
#include "client/framework/modules/ComponentHotUpdateManager.h"
#include "client/framework/modules/SceneSwitch.h"
#include "client/framework/modules/XRBehaviour.h"
#include "client/framework/update/AssetsDownloader.h"
#include "engine/assets/AssetKinds.h"
#include "engine/render/Pipeline.h"
#include "engine/scene/FieldValues.h"

namespace Telvo::APPFramework {

namespace Impl::Fetcher {

using namespace Protocol;
using Core::ServiceFetcher;

class EventManagerFetcher : public ServiceFetcher<IEventManager, EventManager> {};
class InternalEventManagerFetcher : public ServiceFetcher<IInternalEventManager, InternalEventManager> {};
class AssetsDownloaderCreatorFetcher
    : public ServiceFetcher<IAssetsDownloaderCreator, AssetsDownloaderCreator> {};
class AssetsManagerFetcher : public ServiceFetcher<IAssetsManager, AssetsManager> {};
class InternalAssetsManagerFetcher : public ServiceFetcher<IInternalAssetsManager, InternalAssetsManager> {};
class ComponentHotUpdateManagerFetcher
    : public ServiceFetcher<IComponentHotUpdateManager, ComponentHotUpdate::ComponentHotUpdateManager> {};
class SceneSwitchFetcher : public ServiceFetcher<ISceneSwitch, SceneSwitch> {};

}  // namespace Impl::Fetcher

Assembly FrameworkServices() {
    using namespace Impl::Fetcher;
    return Assembly::Of<EventManagerFetcher, InternalEventManagerFetcher, AssetsDownloaderCreatorFetcher,
                        AssetsManagerFetcher, InternalAssetsManagerFetcher, ComponentHotUpdateManagerFetcher,
                        SceneSwitchFetcher>("Telvo.APPFramework");
}

void RegisterFrameworkTypes() {
    engine::ComponentType::Register<Utility::App>();
    engine::ComponentType::Register<VR::Loom>();
    engine::ComponentType::Register<VR::HttpClient>();
    engine::ComponentType::Register<Native::DeviceInterface>();
    engine::ComponentType::Register<Global::XRBehaviourOrbix>();
    engine::ComponentType::Register<Internal::InternalXRBehaviourOrbix>();

    // Add an asset kind for render pipeline settings, so that a space's package can contain settings for its
    // scenes.
    engine::AssetKinds::Register<engine::PipelineSettings>(
        "pipeline", &engine::AssetKinds::ReadBytes,
        [](std::string bytes, const std::string&) { return engine::PipelineSettings::Load(bytes); });
}

}  // namespace Telvo::APPFramework
