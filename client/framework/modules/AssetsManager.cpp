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
    // Each manager may need it for a package of its own.
    static std::set<const engine::ScriptModule*> registered;
    if (!registered.insert(&module).second) return;
    Assembly assembly{module.Name(), {}};
    for (const std::any& fetcher : module.Fetchers()) {
        if (const auto* known = std::any_cast<Core::FetcherClass>(&fetcher))
            assembly.fetchers.push_back(*known);
    }
    ServiceManager::RegisterServiceByAssembly(assembly);
}

/// Replaces whole names between slashes, so that "home" leaves "/home2/" alone.
std::string ReplaceFolder(const std::string& path, const std::string& from, const std::string& to) {
    std::string text = "/" + path + "/";
    const std::string whole = "/" + from + "/";
    // The slash that ends one match may begin the next.
    for (size_t at = 0; (at = text.find(whole, at)) != text.npos; at += to.size() + 1)
        text.replace(at + 1, from.size(), to);
    return text.substr(1, text.size() - 2);
}

}  // namespace

// --- What both have in common

void BaseAssetsManager::Init(const std::string& dll, const std::string& pdb, bool local) {
    hotfixDllName = dll;
    hotfixPdbName = pdb;
    useLocal = local;
    engine::Catalog::Unreadable() = engine::Delegate<void(const std::string&)>(&Core::HotfixUpdate::Doubt);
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
        throw engine::InvalidArgumentError("\"" + folder + "\" is no package folder");
    if (lastPath.empty()) lastPath = ResourceDir();
    assets = std::move(a);
    currentPath = folder;
    codeRefused = false;
    ReadList();
}

std::shared_ptr<engine::SceneLoad> BaseAssetsManager::LoadSceneAsync(const std::string& key,
                                                                     engine::SceneMode mode,
                                                                     bool activateOnLoad, int) {
    return Catalog().LoadScene(key, mode, activateOnLoad);
}

const engine::ScriptType& BaseAssetsManager::LoadMain() {
    ReadList();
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
        // Several may need the same one, whose services can be registered only once.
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
        // An empty checksum would let everything pass.
        if (!listed || listed->Md5.empty()) throw engine::ModuleError("The package doesn't list the module");
        return Core::AssemblyData::LoadAssembly(path, listed->Md5);
    } catch (const std::runtime_error& error) {
        LoggerUtils::LogError(path + ": " + error.what());
        if (listed && !Utility::FileUtils::CheckFileMD5(path, listed->Md5)) Core::HotfixUpdate::Doubt(path);
        if (!PathUtils::GetDataFromStreamingAssets(shipped)) throw;
    }
    if (relative == hotfixDllName) {
        // Windows and code go together.
        codeRefused = true;
        Catalog().Clear();
    }
    return Core::AssemblyData::LoadAssembly(shipped, "");
}

void BaseAssetsManager::ReadList() {
    m_listed.Clear();
    const std::string path = InPackage(Core::HotfixUpdate::VersionConfig);
    engine::Guarded(path, [&] {
        if (engine::files::Exists(path))
            m_listed = Core::VersionList::Parse(engine::files::Read(path), "", "").files;
    });
}

bool BaseAssetsManager::IsCatalogFile(const std::string& id) {
    const std::string name = id.substr(id.rfind('/') + 1);
    return name == "catalog.json" || name == "settings.json";
}

std::string BaseAssetsManager::InPackage(const std::string& id) const {
    return PathUtils::GetPersistentDataPath(currentPath + "/" + id.substr(id.rfind('/') + 1));
}

// --- The packages of worlds

void AssetsManager::Init(const std::string& dll, const std::string& pdb, bool local) {
    BaseAssetsManager::Init(dll, pdb, local);
    Catalog().RemoveTransform({this, &AssetsManager::AddressableTransform});
    Catalog().AddTransform({this, &AssetsManager::AddressableTransform});
    // Without a world's package all comes from the internal catalog, which knows what was downloaded.
    Catalog().Clear();
}

void AssetsManager::Reset() {
    Catalog().RemoveTransform({this, &AssetsManager::AddressableTransform});
    Catalog().Reset();
    Catalog().AddTransform({this, &AssetsManager::AddressableTransform});
}

void AssetsManager::SetAssets(std::shared_ptr<Protocol::IAssets> a) {
    Catalog().Clear();
    BaseAssetsManager::SetAssets(std::move(a));
    Catalog().SetPackage(currentPath, useLocal);
}

void AssetsManager::LoadScript(std::function<void()> onLoadOver) {
    // Windows ask it while the package is on its way; only now it has all that belongs together.
    Catalog().Clear();
    const engine::ScriptType& entry = LoadMain();
    entry.CallStatic("DllLoaded");
    entry.CallStatic("Main", {Utility::App::Platform(), 0});
    LoggerUtils::Log("Load End");
    if (onLoadOver) onLoadOver();
}

std::string AssetsManager::AddressableTransform(const std::string& id) {
    if (IsCatalogFile(id)) return InPackage(id);
    if (lastPath.empty() || currentPath == lastPath || engine::files::Exists(id)) return id;
    const std::string persistent = PathUtils::GetPersistentDataPath("");
    const size_t own = id.starts_with(persistent) ? persistent.size() : 0;
    return id.substr(0, own) + ReplaceFolder(id.substr(own), lastPath, currentPath);
}

// --- The client's own package

void InternalAssetsManager::Init(const std::string& dll, const std::string& pdb, bool local) {
    BaseAssetsManager::Init(dll, pdb, local);
    Catalog().RemoveTransform({this, &InternalAssetsManager::InternalIdTransform});
    Catalog().AddTransform({this, &InternalAssetsManager::InternalIdTransform});
}

void InternalAssetsManager::SetAssets(std::shared_ptr<Protocol::IAssets> a) {
    BaseAssetsManager::SetAssets(std::move(a));
    // The boot scene came from the shipped catalog; a downloaded one counts from here on. That one may be
    // older than this client, or damaged.
    Catalog().Clear();
    Catalog().LoadCatalog(engine::folders::Content() + "/catalog.json");
    Catalog().SetPackage(currentPath, useLocal);
    ServiceManager::Get<IComponentHotUpdateManager>()->Init(currentPath, useLocal);
}

void InternalAssetsManager::LoadScript(std::function<void()> onLoadOver) {
    LoadDependencyAssembly(hotfixDllName);
    const engine::ScriptType& entry = LoadMain();
    LoggerUtils::Log("load telvo start");
    entry.CallStatic("DllLoaded");
    entry.CallStatic("Main", {Utility::App::Platform()});
    LoggerUtils::Log("load telvo over");
    if (onLoadOver) onLoadOver();
}

std::string InternalAssetsManager::InternalIdTransform(const std::string& id) {
    if (!IsCatalogFile(id)) return id;
    const std::string own = InPackage(id);
    return !codeRefused && engine::files::Exists(own) ? own : id;
}

}  // namespace Telvo::APPFramework::Impl
