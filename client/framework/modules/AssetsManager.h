#pragma once

#include <functional>
#include <map>
#include <memory>
#include <string>

#include "client/framework/Service.h"
#include "client/framework/update/Assets.h"
#include "client/framework/update/VersionList.h"
#include "engine/assets/Catalog.h"
#include "engine/script/ScriptModule.h"

namespace Telvo::APPFramework::Protocol {

/// Loads the script modules and the assets of a content package. This interface is for the package of the
/// current space, IInternalAssetsManager for the client's own package. Main thread only.
class IAssetsManager : public IService {
public:
    static Core::ServiceReferenceAttribute Reference() { return {"Assets", "Manager"}; }

    /// Sets the file names of the main module and its symbols in the package. If `onlyShipped` is true, only
    /// shipped assets are used. Call this before any other function, and again when retrying a failed start.
    virtual void Init(const std::string& moduleFile, const std::string& symbolFile, bool onlyShipped) = 0;
    /// Returns a class of the main module, or null if the module isn't loaded or doesn't have the class.
    virtual const engine::ScriptType* GetHotfixType(const std::string& name) const = 0;
    /// Returns the class `name` from a module that was loaded because another module needs it. `dllName` is
    /// the file name of the module that contains the class, such as "Kettle.dll".
    virtual const engine::ScriptType* GetAssemblyType(const std::string& dllName,
                                                      const std::string& name) const = 0;
    /// Loads the main module and calls its entry points before this function returns. Throws if the module
    /// can't be loaded.
    virtual void LoadScript(std::function<void()> onLoaded = nullptr) = 0;
    /// Notifies the main module that it's no longer used. The module stays loaded.
    virtual void UnLoadScript() = 0;
    /// Loads a module from the package's folder "Components/", after the modules that it needs. Unlike these,
    /// its services aren't registered, and GetAssemblyType() doesn't find its classes.
    virtual void LoadComponentScript(const std::string& dllName,
                                     std::function<void(engine::ScriptModule&)> onLoaded) = 0;
    virtual void Reset() = 0;
    /// Makes `package` the current package. Throws an InvalidArgumentError if its folder isn't a valid
    /// relative path.
    virtual void SetAssets(std::shared_ptr<IAssets> package) = 0;
    virtual std::shared_ptr<IAssets> GetAssets() const = 0;
    /// Returns the current package's folder, relative to the persistent data folder. Empty if there is no
    /// package.
    virtual std::string ResourceDir() const = 0;

    virtual std::shared_ptr<engine::SceneLoad> LoadSceneAsync(const std::string& key, engine::SceneMode mode,
                                                              bool activateOnLoad = true,
                                                              int priority = 100) = 0;
    template <typename T>
    std::shared_ptr<engine::AssetLoad<T>> LoadAssetAsync(const std::string& key) {
        return Catalog().template LoadAsset<T>(key);
    }

protected:
    virtual engine::Catalog& Catalog() = 0;
};

class IInternalAssetsManager : public virtual IAssetsManager {
public:
    static Core::ServiceReferenceAttribute Reference() { return {"InternalAssets", "Manager"}; }
};

}  // namespace Telvo::APPFramework::Protocol

namespace Telvo::APPFramework::Impl {

/// Common base class of AssetsManager and InternalAssetsManager.
///
/// A downloaded module is used only if its checksum matches the one in the package's version list. Otherwise,
/// the shipped copy of the module is used instead.
class BaseAssetsManager : public virtual Protocol::IAssetsManager {
public:
    void Init(const std::string& moduleFile, const std::string& symbolFile, bool onlyShipped) override;
    const engine::ScriptType* GetHotfixType(const std::string& name) const override;
    const engine::ScriptType* GetAssemblyType(const std::string& dllName,
                                              const std::string& name) const override;
    void UnLoadScript() override;
    void LoadComponentScript(const std::string& dllName,
                             std::function<void(engine::ScriptModule&)> onLoaded) override;
    void Reset() override {}
    void SetAssets(std::shared_ptr<Protocol::IAssets> package) override;
    std::shared_ptr<Protocol::IAssets> GetAssets() const override { return assets; }
    std::string ResourceDir() const override { return assets ? assets->ResourceDir() : ""; }
    std::shared_ptr<engine::SceneLoad> LoadSceneAsync(const std::string& key, engine::SceneMode mode,
                                                      bool activateOnLoad, int priority) override;

protected:
    /// `entryClass` is the name of the class in the main module that contains the entry points.
    explicit BaseAssetsManager(const char* entryClass) : m_entryClass(entryClass) {}

    /// Loads the main module and returns its class with the entry points.
    const engine::ScriptType& LoadMainModule();
    /// Loads the modules that `dllName` needs, but not `dllName` itself.
    void LoadDependencyAssembly(const std::string& dllName);
    /// Returns whether `id` is the location of a "catalog.json" or "settings.json". A package has both
    /// directly in its folder.
    static bool IsCatalogFile(const std::string& id);
    /// Returns the path that the file with the name of `id` has directly in the current package's folder.
    std::string PathInPackage(const std::string& id) const;

    const engine::ScriptModule* hotfixAssembly = nullptr;
    std::string hotfixDllName, hotfixPdbName;
    bool useLocal = false;
    std::shared_ptr<Protocol::IAssets> assets;
    /// `currentPath`: folder of the current package. `lastPath`: folder of the first package that was set;
    /// empty until a second one is set. If a file isn't found in `lastPath`, AssetsManager looks for it in
    /// `currentPath`.
    std::string lastPath, currentPath;
    /// Whether the package's main module couldn't be used, so that the shipped one is used instead.
    bool isMainModuleUnusable = false;
    /// Modules that were loaded because other modules need them, by file name.
    std::map<std::string, const engine::ScriptModule*> allLoadedAssemblies;

private:
    engine::ScriptModule& LoadModule(const std::string& modulePath);
    void ReadVersionList();

    const char* const m_entryClass;
    Core::UpdateItems m_listed;
};

/// Manages the content package of the current space. Its assets are in Catalog::OfSpace().
class AssetsManager : public BaseAssetsManager {
public:
    AssetsManager() : BaseAssetsManager("Hotfix.Custom.DllMain") {}

    void Init(const std::string& moduleFile, const std::string& symbolFile, bool onlyShipped) override;
    void LoadScript(std::function<void()> onLoaded) override;
    /// Makes the space's catalog forget the package and read the shipped catalog file.
    void Reset() override;
    void SetAssets(std::shared_ptr<Protocol::IAssets> package) override;
    /// Returns the location to read in place of `id`; see Catalog::LocationTransform. If there is no file at
    /// `id`, replaces the folder `lastPath` in it by `currentPath`. The files "catalog.json" and
    /// "settings.json" always come from the current package.
    std::string AddressableTransform(const std::string& id);

protected:
    engine::Catalog& Catalog() override { return engine::Catalog::OfSpace(); }
};

/// Manages the client's own content package. Its assets are in Catalog::OfClient().
class InternalAssetsManager : public BaseAssetsManager, public Protocol::IInternalAssetsManager {
public:
    InternalAssetsManager() : BaseAssetsManager("Hotfix.DllMain") {}

    void Init(const std::string& moduleFile, const std::string& symbolFile, bool onlyShipped) override;
    void LoadScript(std::function<void()> onLoaded) override;
    void SetAssets(std::shared_ptr<Protocol::IAssets> package) override;
    /// Returns the location to read in place of `id`; see Catalog::LocationTransform. Replaces only
    /// "catalog.json" and "settings.json", by the downloaded files. If there are none, or if the downloaded
    /// package can't be used, returns `id`.
    std::string InternalIdTransform(const std::string& id);

protected:
    engine::Catalog& Catalog() override { return engine::Catalog::OfClient(); }
};

}  // namespace Telvo::APPFramework::Impl
