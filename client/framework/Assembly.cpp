#include "client/framework/Assembly.h"

#include "client/framework/App.h"
#include "client/framework/EventManager.h"
#include "client/framework/HttpClient.h"
#include "client/framework/Loom.h"
#include "client/framework/update/AssetsDownloader.h"
#include "engine/scene/FieldValues.h"

namespace Telvo::APPFramework {

namespace Impl::Fetcher {

class EventManagerFetcher : public Core::CachedServiceFetcher<Protocol::IEventManager> {
public:
    static Core::ServiceProviderAttribute Provider() { return {"Event", "Manager"}; }

protected:
    std::shared_ptr<Protocol::IEventManager> CreateService() override {
        return std::make_shared<EventManager>();
    }
};

class InternalEventManagerFetcher : public Core::CachedServiceFetcher<Protocol::IInternalEventManager> {
public:
    static Core::ServiceProviderAttribute Provider() { return {"InternalEvent", "Manager"}; }

protected:
    std::shared_ptr<Protocol::IInternalEventManager> CreateService() override {
        return std::make_shared<InternalEventManager>();
    }
};

class AssetsDownloaderCreatorFetcher : public Core::CachedServiceFetcher<Protocol::IAssetsDownloaderCreator> {
public:
    static Core::ServiceProviderAttribute Provider() { return {"AssetsDownloader", "Creator"}; }

protected:
    std::shared_ptr<Protocol::IAssetsDownloaderCreator> CreateService() override {
        return std::make_shared<AssetsDownloaderCreator>();
    }
};

}  // namespace Impl::Fetcher

Assembly FrameworkServices() {
    using namespace Impl::Fetcher;
    return Assembly::Of<EventManagerFetcher, InternalEventManagerFetcher, AssetsDownloaderCreatorFetcher>(
        "Telvo.APPFramework");
}

void RegisterFrameworkTypes() {
    engine::ComponentType::Register<Utility::App>();
    engine::ComponentType::Register<VR::Loom>();
    engine::ComponentType::Register<VR::HttpClient>();
}

}  // namespace Telvo::APPFramework
