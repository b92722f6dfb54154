#include "client/framework/Assembly.h"

#include "client/framework/App.h"
#include "client/framework/EventManager.h"
#include "client/framework/HttpClient.h"
#include "client/framework/Loom.h"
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

}  // namespace Impl::Fetcher

Assembly FrameworkServices() {
    return Assembly::Of<Impl::Fetcher::EventManagerFetcher, Impl::Fetcher::InternalEventManagerFetcher>(
        "Telvo.APPFramework");
}

void RegisterFrameworkTypes() {
    engine::ComponentType::Register<Utility::App>();
    engine::ComponentType::Register<VR::Loom>();
    engine::ComponentType::Register<VR::HttpClient>();
}

}  // namespace Telvo::APPFramework
