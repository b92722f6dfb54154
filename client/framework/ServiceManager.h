#pragma once

#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "client/framework/Service.h"

namespace Telvo::APPFramework {

namespace Core {

/// What the registry knows of a fetcher class.
struct FetcherClass {
    std::string fullName;
    /// None when the class has no generic base over a service.
    std::optional<std::string> interfaceName;
    std::optional<ServiceReferenceAttribute> reference;
    /// Only classes with this key are registered by a module's walk.
    std::optional<ServiceProviderAttribute> provider;
    std::function<std::shared_ptr<Protocol::IServiceFetcher>()> make;

    template <typename Fetcher>
    static FetcherClass Of() {
        FetcherClass fetcher;
        fetcher.fullName = engine::TypeName<Fetcher>();
        fetcher.make = [] { return std::make_shared<Fetcher>(); };
        if constexpr (requires { typename Fetcher::Interface; }) {
            using Interface = typename Fetcher::Interface;
            fetcher.interfaceName = engine::TypeName<Interface>();
            if constexpr (requires { Interface::Reference(); }) fetcher.reference = Interface::Reference();
        }
        if constexpr (requires { Fetcher::Provider(); }) fetcher.provider = Fetcher::Provider();
        return fetcher;
    }
};

}  // namespace Core

/// A code module's fetcher classes in the order in which it declares them.
struct Assembly {
    std::string name;
    std::vector<Core::FetcherClass> fetchers;

    template <typename... Fetchers>
    static Assembly Of(std::string name) {
        return {std::move(name), {Core::FetcherClass::Of<Fetchers>()...}};
    }
    /// With another module's behind its own.
    Assembly With(const Assembly& other) && {
        fetchers.insert(fetchers.end(), other.fetchers.begin(), other.fetchers.end());
        return std::move(*this);
    }
};

/// From a service's interface to the one object behind it. Main thread only.
///
///     const auto tea = ServiceManager::Get<ITeaService>();
class ServiceManager {
public:
    /// Adds a module to those that RegisterServiceStatic registers.
    static void AddAssembly(Assembly assembly);
    /// Once at start-up, before any service is fetched.
    static void RegisterServiceStatic();
    /// The first error ends the walk and reaches the caller; what was registered before it stays.
    static void RegisterServiceByAssembly(const Assembly& assembly);
    static void RegisterServiceInternal(const Core::FetcherClass& fetcherClass,
                                        std::shared_ptr<Protocol::IServiceFetcher> serviceFetcher);
    template <typename Fetcher>
    static void RegisterService(std::shared_ptr<Fetcher> serviceFetcher) {
        RegisterServiceInternal(Core::FetcherClass::Of<Fetcher>(), std::move(serviceFetcher));
    }

    /// Throws a CoreException when nobody provides the interface.
    template <typename T>
    static std::shared_ptr<T> Get() {
        std::shared_ptr<T> service;
        if (!TryGet(service)) throw Core::CoreException("IService " + engine::TypeName<T>() + " not found.");
        return service;
    }
    template <typename T>
    static bool TryGet(std::shared_ptr<T>& service) {
        const auto fetcher =
            std::dynamic_pointer_cast<Protocol::IServiceFetcherOf<T>>(Find(engine::TypeName<T>()));
        service = fetcher ? fetcher->Service() : nullptr;
        return fetcher != nullptr;
    }

    static void ClearService();

private:
    static std::shared_ptr<Protocol::IServiceFetcher> Find(const std::string& interfaceName);
};

}  // namespace Telvo::APPFramework
