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

/// Brings a content package to life: its script modules and what its catalog lists. This one serves the
/// package of the current world, the next one the client's own. Main thread only.
class IAssetsManager : public IService {
public:
    static Core::ServiceReferenceAttribute Reference() { return {"Assets", "Manager"}; }

    /// Names the main module's files within a package. Before all others; a start that failed does it again.
    virtual void Init(const std::string& dll, const std::string& pdb, bool local) = 0;
    /// In the loaded main module; none when there is none.
    virtual const engine::ScriptType* GetHotfixType(const std::string& name) const = 0;
    /// In a module that others needed, "Kettle.dll".
    virtual const engine::ScriptType* GetAssemblyType(const std::string& dllName,
                                                      const std::string& name) const = 0;
    /// Loads the main module and runs its entry points inside the call. Throws when it can't be had.
    virtual void LoadScript(std::function<void()> onLoadOver = nullptr) = 0;
    /// Tells the main module that its time is over; it stays loaded.
    virtual void UnLoadScript() = 0;
    /// Loads a module of the package's "Components/", and before it all that it needs.
    virtual void LoadComponentScript(const std::string& dllName,
                                     std::function<void(engine::ScriptModule&)> onLoadOver) = 0;
    virtual void Reset() = 0;
    /// Makes a package the current one. Throws an InvalidArgumentError when its folder is none.
    virtual void SetAssets(std::shared_ptr<IAssets> a) = 0;
    virtual std::shared_ptr<IAssets> GetAssets() const = 0;
    /// Of the current package; empty without one.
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

/// What both managers have in common.
///
/// Code from a package's folder runs only when it matches the package's version list; otherwise the shipped
/// copy takes its place.
class BaseAssetsManager : public virtual Protocol::IAssetsManager {
public:
    void Init(const std::string& dll, const std::string& pdb, bool local) override;
    const engine::ScriptType* GetHotfixType(const std::string& name) const override;
    const engine::ScriptType* GetAssemblyType(const std::string& dllName,
                                              const std::string& name) const override;
    void UnLoadScript() override;
    void LoadComponentScript(const std::string& dllName,
                             std::function<void(engine::ScriptModule&)> onLoadOver) override;
    void Reset() override {}
    void SetAssets(std::shared_ptr<Protocol::IAssets> a) override;
    std::shared_ptr<Protocol::IAssets> GetAssets() const override { return assets; }
    std::string ResourceDir() const override { return assets ? assets->ResourceDir() : ""; }
    std::shared_ptr<engine::SceneLoad> LoadSceneAsync(const std::string& key, engine::SceneMode mode,
                                                      bool activateOnLoad, int priority) override;

protected:
    /// `entryClass` is the main module's class with the operations that are called by name.
    explicit BaseAssetsManager(const char* entryClass) : m_entryClass(entryClass) {}

    /// Loads the main module and answers its entry class.
    const engine::ScriptType& LoadMain();
    void LoadDependencyAssembly(const std::string& dllName);
    /// A catalog's own files lie in the package's folder.
    static bool IsCatalogFile(const std::string& id);
    std::string InPackage(const std::string& id) const;

    const engine::ScriptModule* hotfixAssembly = nullptr;
    std::string hotfixDllName, hotfixPdbName;
    bool useLocal = false;
    std::shared_ptr<Protocol::IAssets> assets;
    /// The folder of the package before the first change, and of the current one.
    std::string lastPath, currentPath;
    /// The shipped code took the place of the package's.
    bool codeRefused = false;
    /// All that others needed, by file name.
    std::map<std::string, const engine::ScriptModule*> allLoadedAssemblies;

private:
    engine::ScriptModule& Load(const std::string& relative);
    /// What the package says about its files now.
    void ReadList();

    const char* const m_entryClass;
    Core::UpdateItems m_listed;
};

/// For the packages of worlds, over the shared catalog.
class AssetsManager : public BaseAssetsManager {
public:
    AssetsManager() : BaseAssetsManager("Hotfix.Custom.DllMain") {}

    void Init(const std::string& dll, const std::string& pdb, bool local) override;
    void LoadScript(std::function<void()> onLoadOver) override;
    void Reset() override;
    void SetAssets(std::shared_ptr<Protocol::IAssets> a) override;
    /// Leads what still names the first package's folder to the current one's.
    std::string AddressableTransform(const std::string& id);

protected:
    engine::Catalog& Catalog() override { return engine::Catalog::Shared(); }
};

/// For the client's own package, over the internal catalog.
class InternalAssetsManager : public BaseAssetsManager, public Protocol::IInternalAssetsManager {
public:
    InternalAssetsManager() : BaseAssetsManager("Hotfix.DllMain") {}

    void Init(const std::string& dll, const std::string& pdb, bool local) override;
    void LoadScript(std::function<void()> onLoadOver) override;
    void SetAssets(std::shared_ptr<Protocol::IAssets> a) override;
    /// A downloaded catalog takes the shipped one's place.
    std::string InternalIdTransform(const std::string& id);

protected:
    engine::Catalog& Catalog() override { return engine::Catalog::Internal(); }
};

}  // namespace Telvo::APPFramework::Impl
