#pragma once

#include <functional>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "client/framework/Service.h"
#include "engine/base/Describe.h"
#include "engine/base/OrderedMap.h"

namespace Telvo::APPFramework::Protocol {

/// Lists the component modules in the client's own package, and the modules that each of them needs.
class IComponentHotUpdateManager : public IService {
public:
    using Names = std::vector<std::string>;
    static constexpr const char* COMPONENT_PATH = "Components/";
    static Core::ServiceReferenceAttribute Reference() { return {"Component", "HotUpdate"}; }

    /// Sets the package with the modules, and reads its manifest, which lists them. `isLocalAssets` has no
    /// effect. Doesn't read it if an earlier call has read a manifest whose file still exists, even if that
    /// was for another package. Throws if the manifest is damaged.
    virtual void Init(const std::string& assetsFolder, bool isLocalAssets) = 0;
    /// Calls `load` with the path of each module that `dllName` needs. Doesn't load any modules itself.
    virtual void LoadDependencyAssemblies(const std::string& dllName,
                                          const std::function<void(const std::string& path)>& load) = 0;
    virtual std::optional<Names> GetHotUpdateAssemblies() const = 0;
    /// Returns all modules that `dllName` needs, directly or indirectly, in the order in which they must be
    /// loaded.
    virtual Names GetDependencyByName(const std::string& dllName) const = 0;
    /// Returns all modules in the manifest's table of dependencies, in the order in which they must be
    /// loaded.
    virtual Names GetAllDependency() const = 0;
};

}  // namespace Telvo::APPFramework::Protocol

namespace Telvo::APPFramework::ComponentHotUpdate {

/// Contents of "Components/manifest.json".
struct ComponentManifest {
    std::vector<std::string> hotupdate_dlls;
    /// The modules that each module needs directly, in the order in which they must be loaded.
    engine::OrderedMap<std::string, std::vector<std::string>> dependencys;

    std::string ToString() const;
};
BOOST_DESCRIBE_STRUCT(ComponentManifest, (), (hotupdate_dlls, dependencys))

class ComponentHotUpdateManager : public Protocol::IComponentHotUpdateManager {
public:
    static constexpr const char* COMPONENT_MANIFEST_NAME = "manifest.json";

    void Init(const std::string& assetsFolder, bool isLocalAssets) override;
    void LoadDependencyAssemblies(const std::string& dllName,
                                  const std::function<void(const std::string& path)>& load) override;
    std::optional<Names> GetHotUpdateAssemblies() const override;
    Names GetDependencyByName(const std::string& dllName) const override;
    Names GetAllDependency() const override;

private:
    void AppendWithDependencies(const std::string& name, std::set<std::string>& visited, Names& result) const;

    std::optional<ComponentManifest> componentManifest;
    std::string m_manifestPath;
    std::string assetsFolder;
    bool localAssets = false;
};

}  // namespace Telvo::APPFramework::ComponentHotUpdate
