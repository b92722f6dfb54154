#include "client/framework/ServiceManager.h"

#include <unordered_map>

#include "engine/base/Errors.h"
#include "engine/base/Text.h"

namespace Telvo::APPFramework {

namespace Core {

ServiceReferenceAttribute::ServiceReferenceAttribute(std::string module, std::string name)
    : m_module(std::move(module)), m_name(std::move(name)) {
    if (m_module.empty()) throw engine::ArgumentMissingError("module");
    if (m_name.empty()) throw engine::ArgumentMissingError("name");
}

bool ServiceReferenceAttribute::operator==(const ServiceReferenceAttribute& other) const {
    return engine::EqualsIgnoringCase(m_module, other.m_module) &&
           engine::EqualsIgnoringCase(m_name, other.m_name);
}

}  // namespace Core

namespace {

/// Returns the registered fetchers, which are the factories of services. The keys are the full names of the
/// services' interfaces. They aren't type_info objects, since loaded modules may have different ones for the
/// same interface.
std::unordered_map<std::string, std::shared_ptr<Protocol::IServiceFetcher>>& Fetchers() {
    // Never destroyed, so that it can be used until the process ends.
    static auto& fetchers = *new std::unordered_map<std::string, std::shared_ptr<Protocol::IServiceFetcher>>;
    return fetchers;
}

/// Returns the assemblies from AddAssembly().
std::vector<Assembly>& Assemblies() {
    // Never destroyed, so that it can be used until the process ends.
    static auto& assemblies = *new std::vector<Assembly>;
    return assemblies;
}

}  // namespace

void ServiceManager::AddAssembly(Assembly assembly) { Assemblies().push_back(std::move(assembly)); }

void ServiceManager::RegisterServiceStatic() {
    for (const Assembly& assembly : Assemblies()) RegisterServiceByAssembly(assembly);
}

void ServiceManager::RegisterServiceByAssembly(const Assembly& assembly) {
    for (const Core::FetcherClass& fetcher : assembly.fetchers) {
        // Skip fetchers that don't say which service they create.
        const bool namesItsService = fetcher.provider.has_value();
        if (namesItsService) RegisterServiceInternal(fetcher, fetcher.make());
    }
}

void ServiceManager::RegisterServiceInternal(const Core::FetcherClass& fetcherClass,
                                             std::shared_ptr<Protocol::IServiceFetcher> serviceFetcher) {
    if (!serviceFetcher) throw engine::ArgumentMissingError("serviceFetcher");
    if (!fetcherClass.interfaceName) {
        throw Core::CoreException("IServiceFetcher " + fetcherClass.fullName +
                                  " has no generic argument for IService.");
    }
    const std::string& interface = *fetcherClass.interfaceName;
    if (Fetchers().contains(interface)) {
        throw Core::CoreException("IService " + interface +
                                  " is already registered, please check ServiceProviderAttribute on " +
                                  fetcherClass.fullName);
    }
    if (!fetcherClass.reference) {
        throw engine::NotImplementedError("IService " + interface +
                                          " does not specify ServiceReferenceAttribute!");
    }
    if (!fetcherClass.provider) {
        throw engine::NotImplementedError("IServiceFetcher " + fetcherClass.fullName +
                                          " does not specify ServiceProviderAttribute!");
    }
    if (*fetcherClass.reference != fetcherClass.provider->Reference) {
        throw Core::CoreException("IService serviceFetcher provided does not match IService.Reference.");
    }
    Fetchers()[interface] = std::move(serviceFetcher);
}

void ServiceManager::ClearService() { Fetchers().clear(); }

std::shared_ptr<Protocol::IServiceFetcher> ServiceManager::Find(const std::string& interfaceName) {
    const auto found = Fetchers().find(interfaceName);
    return found == Fetchers().end() ? nullptr : found->second;
}

}  // namespace Telvo::APPFramework
