#include "client/framework/modules/AssetsManager.h"

#include <set>

#include "client/framework/App.h"
#include "client/framework/FileUtils.h"
#include "client/framework/LoggerUtils.h"
#include "client/framework/PathUtils.h"
#include "client/framework/ServiceManager.h"
#include "client/framework/modules/AssemblyData.h"
#include "client/framework/modules/ComponentHotUpdateManager.h"
#include "client/framework/modules/PackageFiles.h"
#include "client/framework/update/HotfixUpdate.h"
#include "engine/base/Errors.h"
#include "engine/device/Files.h"
#include "engine/device/Folders.h"

namespace Telvo::APPFramework::Impl {

using Protocol::IComponentHotUpdateManager;
using Utility::LoggerUtils;
using Utility::PathUtils;

namespace {

void RegisterServices(const engine::ScriptModule& module) {
    // The same module may be loaded for the client's own package and for a space's package, but its services
    // can be registered only once.
    static std::set<const engine::ScriptModule*> registered;
    if (!registered.insert(&module).second) return;
    Assembly assembly{module.Name(), {}};
    for (const std::any& fetcher : module.Fetchers()) {
        if (const auto* known = std::any_cast<Core::FetcherClass>(&fetcher))
            assembly.fetchers.push_back(*known);
    }
    ServiceManager::RegisterServiceByAssembly(assembly);
}

/// Replaces a folder's name in a path. Only whole names are replaced: if `from` is "home", "/home2/" doesn't
/// change.
std::string ReplaceFolder(const std::string& path, const std::string& from, const std::string& to) {
    std::string text = "/" + path + "/";
    const std::string whole = "/" + from + "/";
    // Continue with the slash after the new name, since the next match may begin with it.
    for (size_t at = 0; (at = text.find(whole, at)) != text.npos; at += to.size() + 1)
        text.replace(at + 1, from.size(), to);
    return text.substr(1, text.size() - 2);
}

}  // namespace

// --- Shared by AssetsManager and InternalAssetsManager

void BaseAssetsManager::Init(const std::string& dll, const std::string& pdb, bool local) {
    hotfixDllName = dll;
    hotfixPdbName = pdb;
    useLocal = local;
    engine::Catalog::OnUnreadableFile() =
        engine::Delegate<void(const std::string&)>(&Core::HotfixUpdate::MarkDamaged);
}

const engine::ScriptType* BaseAssetsManager::GetHotfixType(const std::string& name) const {
    return hotfixAssembly ? hotfixAssembly->FindType(name) : nullptr;
}

const engine::ScriptType* BaseAssetsManager::GetAssemblyType(const std::string& dllName,
                                                             const std::string& name) const {
    const auto found = allLoadedAssemblies.find(dllName);
    return found == allLoadedAssemblies.end() ? nullptr : found->second->FindType(name);
}

void BaseAssetsManager::SetAssets(std::shared_ptr<Protocol::IAssets> a) {
    const std::string folder = a->ResourceDir();
    if (!folder.empty() && !Core::StaysInFolder(folder))
        throw engine::InvalidArgumentError("\"" + folder + "\" isn't a valid folder for a package");
    if (lastPath.empty()) lastPath = ResourceDir();
    assets = std::move(a);
    currentPath = folder;
    codeRefused = false;
    ReadVersionList();
}

std::shared_ptr<engine::SceneLoad> BaseAssetsManager::LoadSceneAsync(const std::string& key,
                                                                     engine::SceneMode mode,
                                                                     bool activateOnLoad, int) {
    return Catalog().LoadScene(key, mode, activateOnLoad);
}

const engine::ScriptType& BaseAssetsManager::LoadMainModule() {
    ReadVersionList();
    hotfixAssembly = &Load(hotfixDllName);
    const engine::ScriptType* entry = hotfixAssembly->FindType(m_entryClass);
    if (!entry) throw Core::CoreException(hotfixDllName + " has no " + m_entryClass);
    return *entry;
}

void BaseAssetsManager::UnLoadScript() {
    if (const engine::ScriptType* entry = GetHotfixType(m_entryClass)) entry->CallStatic("DllUnLoaded");
}

void BaseAssetsManager::LoadComponentScript(const std::string& dllName,
                                            std::function<void(engine::ScriptModule&)> onLoadOver) {
    LoadDependencyAssembly(dllName);
    engine::ScriptModule& module = Load(IComponentHotUpdateManager::COMPONENT_PATH + dllName);
    if (onLoadOver) onLoadOver(module);
}

void BaseAssetsManager::LoadDependencyAssembly(const std::string& dllName) {
    for (const std::string& name :
         ServiceManager::Get<IComponentHotUpdateManager>()->GetDependencyByName(dllName)) {
        // Skip modules that are loaded already: several modules may need the same one, but its services can
        // be registered only once.
        if (allLoadedAssemblies.contains(name)) continue;
        const std::string path = IComponentHotUpdateManager::COMPONENT_PATH + name;
        const engine::ScriptModule& module = Load(path);
        allLoadedAssemblies[name] = &module;
        LoggerUtils::Log("Load component dll finish: " + path, "componentHotUpdateManager", LoggerUtils::red);
        RegisterServices(module);
    }
}

engine::ScriptModule& BaseAssetsManager::Load(const std::string& relative) {
    const std::string path = Core::FindPackageFile(currentPath, relative);
    const std::string shipped = PathUtils::GetStreamingFilePath(relative);
    if (path == shipped) return Core::AssemblyData::LoadAssembly(shipped, "");
    const Core::UpdateItemInfo* listed = m_listed.Find(relative);
    try {
        // Refuse an empty checksum, since LoadAssembly() would then skip the check.
        if (!listed || listed->Md5.empty()) throw engine::ModuleError("The package doesn't list the module");
        return Core::AssemblyData::LoadAssembly(path, listed->Md5);
    } catch (const std::runtime_error& error) {
        LoggerUtils::LogError(path + ": " + error.what());
        if (listed && !Utility::FileUtils::CheckFileMD5(path, listed->Md5))
            Core::HotfixUpdate::MarkDamaged(path);
        if (!PathUtils::GetDataFromStreamingAssets(shipped)) throw;
    }
    if (relative == hotfixDllName) {
        // The package's main module can't be used. So stop using its catalog, too: the package's UI windows
        // need its main module.
        codeRefused = true;
        Catalog().Clear();
    }
    return Core::AssemblyData::LoadAssembly(shipped, "");
}

void BaseAssetsManager::ReadVersionList() {
    m_listed.Clear();
    const std::string path = PathInPackage(Core::HotfixUpdate::VersionConfig);
    engine::CatchAndLog(path, [&] {
        if (engine::files::Exists(path))
            m_listed = Core::VersionList::Parse(engine::files::Read(path), "", "").files;
    });
}

bool BaseAssetsManager::IsCatalogFile(const std::string& id) {
    const std::string name = id.substr(id.rfind('/') + 1);
    return name == "catalog.json" || name == "settings.json";
}

std::string BaseAssetsManager::PathInPackage(const std::string& id) const {
    return PathUtils::GetPersistentDataPath(currentPath + "/" + id.substr(id.rfind('/') + 1));
}

// --- The package of the current space

void AssetsManager::Init(const std::string& dll, const std::string& pdb, bool local) {
    BaseAssetsManager::Init(dll, pdb, local);
    Catalog().RemoveLocationTransform({this, &AssetsManager::AddressableTransform});
    Catalog().AddLocationTransform({this, &AssetsManager::AddressableTransform});
    // At the start, the catalog for spaces has read the shipped catalog file. Forget that file. Until a
    // space's package is set, all keys are then looked up in the client's own catalog, which also has
    // downloaded files.
    Catalog().Clear();
}

void AssetsManager::Reset() {
    Catalog().RemoveLocationTransform({this, &AssetsManager::AddressableTransform});
    Catalog().Reset();
    Catalog().AddLocationTransform({this, &AssetsManager::AddressableTransform});
}

void AssetsManager::SetAssets(std::shared_ptr<Protocol::IAssets> a) {
    Catalog().Clear();
    BaseAssetsManager::SetAssets(std::move(a));
    Catalog().SetPackage(currentPath, useLocal);
}

void AssetsManager::LoadScript(std::function<void()> onLoadOver) {
    // Clear the catalog, so that it's read again: UI windows may have used it before all files of the package
    // were downloaded.
    Catalog().Clear();
    const engine::ScriptType& entry = LoadMainModule();
    entry.CallStatic("DllLoaded");
    entry.CallStatic("Main", {Utility::App::Platform(), 0});
    LoggerUtils::Log("Load End");
    if (onLoadOver) onLoadOver();
}

std::string AssetsManager::AddressableTransform(const std::string& id) {
    if (IsCatalogFile(id)) return PathInPackage(id);
    if (lastPath.empty() || currentPath == lastPath || engine::files::Exists(id)) return id;
    const std::string persistent = PathUtils::GetPersistentDataPath("");
    const size_t own = id.starts_with(persistent) ? persistent.size() : 0;
    return id.substr(0, own) + ReplaceFolder(id.substr(own), lastPath, currentPath);
}

// --- The client's own package

void InternalAssetsManager::Init(const std::string& dll, const std::string& pdb, bool local) {
    BaseAssetsManager::Init(dll, pdb, local);
    Catalog().RemoveLocationTransform({this, &InternalAssetsManager::InternalIdTransform});
    Catalog().AddLocationTransform({this, &InternalAssetsManager::InternalIdTransform});
}

void InternalAssetsManager::SetAssets(std::shared_ptr<Protocol::IAssets> a) {
    BaseAssetsManager::SetAssets(std::move(a));
    // Switch to the downloaded catalog, if there is one. Load the shipped catalog as well, because the
    // downloaded one may be damaged or older than this client.
    Catalog().Clear();
    Catalog().LoadCatalog(engine::folders::Content() + "/catalog.json");
    Catalog().SetPackage(currentPath, useLocal);
    ServiceManager::Get<IComponentHotUpdateManager>()->Init(currentPath, useLocal);
}

void InternalAssetsManager::LoadScript(std::function<void()> onLoadOver) {
    LoadDependencyAssembly(hotfixDllName);
    const engine::ScriptType& entry = LoadMainModule();
    LoggerUtils::Log("load telvo start");
    entry.CallStatic("DllLoaded");
    entry.CallStatic("Main", {Utility::App::Platform()});
    LoggerUtils::Log("load telvo over");
    if (onLoadOver) onLoadOver();
}

std::string InternalAssetsManager::InternalIdTransform(const std::string& id) {
    if (!IsCatalogFile(id)) return id;
    const std::string own = PathInPackage(id);
    return !codeRefused && engine::files::Exists(own) ? own : id;
}

}  // namespace Telvo::APPFramework::Impl
