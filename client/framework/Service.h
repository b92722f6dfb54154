#pragma once

#include <memory>
#include <stdexcept>
#include <string>

#include "engine/base/TypeName.h"

namespace Telvo::APPFramework::Core {

/// Identifies a service by the name of its module and its own name. Comparisons ignore case.
class ServiceReferenceAttribute {
public:
    /// Throws an ArgumentMissingError for an empty module or name.
    ServiceReferenceAttribute(std::string module, std::string name);

    const std::string& Module() const { return m_module; }
    const std::string& Name() const { return m_name; }
    bool operator==(const ServiceReferenceAttribute& other) const;

private:
    std::string m_module, m_name;
};

/// Identifies the service that a factory (fetcher) creates. Result of the fetcher's function Provider().
struct ServiceProviderAttribute {
    ServiceProviderAttribute(std::string module, std::string name)
        : Reference(std::move(module), std::move(name)) {}

    ServiceReferenceAttribute Reference;
};

class CoreException : public std::runtime_error {
public:
    using std::runtime_error::runtime_error;
};

}  // namespace Telvo::APPFramework::Core

namespace Telvo::APPFramework::Protocol {

/// Base class of all service interfaces. Each interface identifies itself with a static function:
///
///     class ITeaService : public IService {
///     public:
///         static Core::ServiceReferenceAttribute Reference() { return {"Tea", "Kitchen"}; }
///         virtual int Pour(const std::string& guest) = 0;
///     };
class IService {
public:
    virtual ~IService() = default;
};

class IServiceFetcher {
public:
    virtual ~IServiceFetcher() = default;
};

template <typename T>
class IServiceFetcherOf : public IServiceFetcher {
public:
    virtual std::shared_ptr<T> Service() = 0;
};

}  // namespace Telvo::APPFramework::Protocol

namespace Telvo::APPFramework::Core {

/// Base class for fetchers, the factories of services. Creates the service on first use and keeps it. A
/// fetcher has a static function Provider(), which returns the same names as the interface's Reference(). To
/// register a fetcher, add it to the list in its folder's Assembly.cpp.
///
///     class TeaServiceFetcher : public CachedServiceFetcher<ITeaService> {
///     public:
///         static ServiceProviderAttribute Provider() { return {"Tea", "Kitchen"}; }
///     protected:
///         std::shared_ptr<ITeaService> CreateService() override { return std::make_shared<TeaService>(); }
///     };
template <typename T>
class CachedServiceFetcher : public Protocol::IServiceFetcherOf<T> {
public:
    using Interface = T;

    std::shared_ptr<T> Service() override {
        if (!cachedService) cachedService = CreateService();
        return cachedService;
    }

protected:
    virtual std::shared_ptr<T> CreateService() = 0;

private:
    std::shared_ptr<T> cachedService;
};

}  // namespace Telvo::APPFramework::Core
