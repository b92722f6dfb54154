#include "client/framework/Assembly.h"

#include "client/framework/App.h"
#include "client/framework/EventManager.h"
#include "client/framework/HttpClient.h"
#include "client/framework/Loom.h"
#include "client/framework/device/DeviceInterface.h"
#include "client/framework/hotfix/HotFixManager.h"
#include "client/framework/modules/AssetsManager.h"
#include "client/framework/modules/ComponentHotUpdateManager.h"
#include "client/framework/modules/SceneSwitch.h"
#include "client/framework/modules/XRBehaviour.h"
#include "client/framework/update/AssetsDownloader.h"
#include "engine/assets/AssetKinds.h"
#include "engine/render/Pipeline.h"
#include "engine/scene/FieldValues.h"

namespace Telvo::APPFramework {

namespace {

/// The usual fetcher: a service that is made without arguments. Its key is the interface's own.
template <typename Interface, typename Service>
class FetcherOf : public Core::CachedServiceFetcher<Interface> {
public:
    static Core::ServiceProviderAttribute Provider() {
        const Core::ServiceReferenceAttribute key = Interface::Reference();
        return {key.Module(), key.Name()};
    }

protected:
    std::shared_ptr<Interface> CreateService() override { return std::make_shared<Service>(); }
};

}  // namespace

namespace Impl::Fetcher {

using namespace Protocol;

class EventManagerFetcher : public FetcherOf<IEventManager, EventManager> {};
class InternalEventManagerFetcher : public FetcherOf<IInternalEventManager, InternalEventManager> {};
class AssetsDownloaderCreatorFetcher : public FetcherOf<IAssetsDownloaderCreator, AssetsDownloaderCreator> {};
class AssetsManagerFetcher : public FetcherOf<IAssetsManager, AssetsManager> {};
class InternalAssetsManagerFetcher : public FetcherOf<IInternalAssetsManager, InternalAssetsManager> {};
class ComponentHotUpdateManagerFetcher
    : public FetcherOf<IComponentHotUpdateManager, ComponentHotUpdate::ComponentHotUpdateManager> {};
class SceneSwitchFetcher : public FetcherOf<ISceneSwitch, SceneSwitch> {};
class HotFixManagerFetcher
    : public FetcherOf<Zuzi::QEL::HotFix::Protocol::IHotFixManager, Zuzi::QEL::HotFix::HotFixManager> {};

}  // namespace Impl::Fetcher

Assembly FrameworkServices() {
    using namespace Impl::Fetcher;
    return Assembly::Of<EventManagerFetcher, InternalEventManagerFetcher, AssetsDownloaderCreatorFetcher,
                        AssetsManagerFetcher, InternalAssetsManagerFetcher, ComponentHotUpdateManagerFetcher,
                        SceneSwitchFetcher, HotFixManagerFetcher>("Telvo.APPFramework");
}

void RegisterFrameworkTypes() {
    engine::ComponentType::Register<Utility::App>();
    engine::ComponentType::Register<VR::Loom>();
    engine::ComponentType::Register<VR::HttpClient>();
    engine::ComponentType::Register<Native::DeviceInterface>();
    engine::ComponentType::Register<Global::XRBehaviourOrbix>();
    engine::ComponentType::Register<Internal::InternalXRBehaviourOrbix>();
    // Scenes may ask for pipeline settings of their own.
    engine::AssetKinds::Register<engine::PipelineSettings>(
        "pipeline",
        [](std::string bytes, const std::string&) { return engine::PipelineSettings::Load(bytes); });
}

}  // namespace Telvo::APPFramework
