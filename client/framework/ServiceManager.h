#pragma once

#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "client/framework/Service.h"

namespace Telvo::APPFramework {

namespace Core {

/// Describes a fetcher, a factory class for one service, so that ServiceManager can register it.
struct FetcherClass {
    std::string fullName;
    /// Full name of the service's interface. If the fetcher class doesn't define the type `Interface`, this
    /// is std::nullopt, and the registration fails.
    std::optional<std::string> interfaceName;
    /// Names of the service, as the interface's Reference() returns them. They must be the same as those in
    /// `provider`, or the registration fails.
    std::optional<ServiceReferenceAttribute> reference;
    /// Result of the fetcher's Provider(), or std::nullopt if the class has no such function.
    /// RegisterServiceByAssembly() skips the class in that case.
    std::optional<ServiceProviderAttribute> provider;
    std::function<std::shared_ptr<Protocol::IServiceFetcher>()> make;

    /// Describes the class `Fetcher`, so that its fetchers can be registered. What the class doesn't define
    /// stays std::nullopt.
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

/// The services of one folder of the client, or of one script module. `fetchers` lists the factories that
/// create them, in the order in which they are registered.
struct Assembly {
    std::string name;
    std::vector<Core::FetcherClass> fetchers;

    template <typename... Fetchers>
    static Assembly Of(std::string name) {
        return {std::move(name), {Core::FetcherClass::Of<Fetchers>()...}};
    }
    /// Returns this assembly with the fetchers of `other` appended.
    Assembly With(const Assembly& other) && {
        fetchers.insert(fetchers.end(), other.fetchers.begin(), other.fetchers.end());
        return std::move(*this);
    }
};

/// Finds the service for an interface. There is only one object of each service. Main thread only.
///
///     const auto tea = ServiceManager::Get<ITeaService>();
class ServiceManager {
public:
    /// Adds an assembly, whose services RegisterServiceStatic() will register.
    static void AddAssembly(Assembly assembly);
    /// Registers the services of all added assemblies. Call this once at the start, before any service is
    /// used.
    static void RegisterServiceStatic();
    /// Registers the assembly's services. If one of them can't be registered, throws and skips the rest. The
    /// services before it stay registered.
    static void RegisterServiceByAssembly(const Assembly& assembly);
    /// Registers a fetcher, the factory of a service, for the service's interface. `fetcherClass` describes
    /// the fetcher. Throws if the description is incomplete, if fetcher and interface name different
    /// services, or if the interface already has a fetcher.
    static void RegisterServiceInternal(const Core::FetcherClass& fetcherClass,
                                        std::shared_ptr<Protocol::IServiceFetcher> serviceFetcher);
    template <typename Fetcher>
    static void RegisterService(std::shared_ptr<Fetcher> serviceFetcher) {
        RegisterServiceInternal(Core::FetcherClass::Of<Fetcher>(), std::move(serviceFetcher));
    }

    /// Returns the service. Throws a CoreException if there is none for this interface.
    template <typename T>
    static std::shared_ptr<T> Get() {
        std::shared_ptr<T> service;
        if (!TryGet(service)) throw Core::CoreException("IService " + engine::TypeName<T>() + " not found.");
        return service;
    }
    /// Sets `service` to the service with the interface T. If there is none, sets it to null and returns
    /// false.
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
