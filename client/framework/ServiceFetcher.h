#pragma once

#include <memory>

#include "client/framework/Service.h"

namespace Telvo::APPFramework::Core {

/// The fetcher of a service that needs nothing to be made. It provides what the interface names:
///
///     class TeaServiceFetcher : public ServiceFetcher<ITeaService, TeaService> {};
template <typename Interface, typename Implementation>
class ServiceFetcher : public CachedServiceFetcher<Interface> {
public:
    static ServiceProviderAttribute Provider() {
        const ServiceReferenceAttribute key = Interface::Reference();
        return {key.Module(), key.Name()};
    }

protected:
    std::shared_ptr<Interface> CreateService() override { return std::make_shared<Implementation>(); }
};

}  // namespace Telvo::APPFramework::Core
