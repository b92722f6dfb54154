#pragma once

#include <memory>

#include "client/framework/Service.h"

namespace Telvo::APPFramework::Core {

/// Factory (fetcher) that creates its service with the default constructor of `Implementation`. Provider()
/// returns the names from the interface's Reference():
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
