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

/// Which component modules the main package has, and which of them must be loaded before others.
class IComponentHotUpdateManager : public IService {
public:
    using Names = std::vector<std::string>;
    static constexpr const char* COMPONENT_PATH = "Components/";
    static Core::ServiceReferenceAttribute Reference() { return {"Component", "HotUpdate"}; }

    /// Reads the package's manifest; the first one that is found counts for as long as its file is there.
    /// Throws when it's damaged.
    virtual void Init(const std::string& assetsFolder, bool isLocalAssets) = 0;
    /// Gives the path of each module that `dllName` needs; loads nothing.
    virtual void LoadDependencyAssemblies(const std::string& dllName,
                                          const std::function<void(const std::string& path)>& loadAct) = 0;
    virtual std::optional<Names> GetHotUpdateAssemblies() const = 0;
    /// All that the module needs, directly or not, each before those that need it.
    virtual Names GetDependencyByName(const std::string& dllName) const = 0;
    virtual Names GetAllDependency() const = 0;
};

}  // namespace Telvo::APPFramework::Protocol

namespace Telvo::APPFramework::ComponentHotUpdate {

/// "Components/manifest.json".
struct ComponentManifest {
    std::vector<std::string> hotupdate_dlls;
    /// What each module needs directly, in the order in which to load it.
    engine::OrderedMap<std::string, std::vector<std::string>> dependencys;

    std::string ToString() const;
};
BOOST_DESCRIBE_STRUCT(ComponentManifest, (), (hotupdate_dlls, dependencys))

class ComponentHotUpdateManager : public Protocol::IComponentHotUpdateManager {
public:
    static constexpr const char* COMPONENT_MANIFEST_NAME = "manifest.json";

    void Init(const std::string& assetsFolder, bool isLocalAssets) override;
    void LoadDependencyAssemblies(const std::string& dllName,
                                  const std::function<void(const std::string& path)>& loadAct) override;
    std::optional<Names> GetHotUpdateAssemblies() const override;
    Names GetDependencyByName(const std::string& dllName) const override;
    Names GetAllDependency() const override;

private:
    /// Adds the module after all that it needs. A circle ends where it meets a module again.
    void Visit(const std::string& node, std::set<std::string>& visited, Names& result) const;

    std::optional<ComponentManifest> componentManifest;
    std::string m_manifestPath;
    std::string assetsFolder;
    bool localAssets = false;
};

}  // namespace Telvo::APPFramework::ComponentHotUpdate
