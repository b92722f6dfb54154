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

/// Registers the services that a module contains.
void RegisterServices(const engine::ScriptModule& module) {
    // The same module may be loaded for the client's own package and for a space's package, but its services
    // can be registered only once.
    static std::set<const engine::ScriptModule*> registered;
    const bool isNew = registered.insert(&module).second;
    if (!isNew) return;

    Assembly assembly{.name = module.Name(), .fetchers = {}};
    // Fetchers are the factories of services. The engine stores them as std::any, since it doesn't know their
    // type.
    for (const std::any& fetcher : module.Fetchers()) {
        const auto* fetcherClass = std::any_cast<Core::FetcherClass>(&fetcher);
        if (fetcherClass) assembly.fetchers.push_back(*fetcherClass);
    }
    ServiceManager::RegisterServiceByAssembly(assembly);
}

/// Loads a downloaded module. `listEntry` is its entry in the package's version list, or null. Throws if the
/// module isn't listed or doesn't match its checksum.
engine::ScriptModule& LoadDownloadedModule(const std::string& path, const Core::UpdateItemInfo* listEntry) {
    // Refuse an empty checksum, since LoadAssembly() would then skip the check.
    if (!listEntry || listEntry->Md5.empty())
        throw engine::ModuleError("The package doesn't list the module");
    return Core::AssemblyData::LoadAssembly(path, listEntry->Md5);
}

engine::ScriptModule& LoadShippedModule(const std::string& path) {
    // An empty checksum skips the check. Only shipped modules may be loaded like that.
    constexpr const char* NoChecksum = "";
    return Core::AssemblyData::LoadAssembly(path, NoChecksum);
}

/// Replaces the folder `from` by `to` wherever `path` contains it. Only whole names are replaced: if `from`
/// is "home", "/home2/" doesn't change.
std::string ReplaceFolder(const std::string& path, const std::string& from, const std::string& to) {
    // Add a slash at both ends, so that the first and the last name are found, too.
    std::string text = "/" + path + "/";
    const std::string wholeName = "/" + from + "/";

    size_t slash = text.find(wholeName);
    while (slash != text.npos) {
        text.replace(slash + 1, from.size(), to);
        // Continue with the slash after the new name, since the next match may begin with it.
        const size_t nextSlash = slash + 1 + to.size();
        slash = text.find(wholeName, nextSlash);
    }

    const size_t sizeWithoutSlashes = text.size() - 2;
    return text.substr(1, sizeWithoutSlashes);
}

}  // namespace

// --- Shared by AssetsManager and InternalAssetsManager

void BaseAssetsManager::Init(const std::string& moduleFile, const std::string& symbolFile, bool onlyShipped) {
    hotfixDllName = moduleFile;
    hotfixPdbName = symbolFile;
    useLocal = onlyShipped;
    // If a catalog can't read a downloaded file, mark the file as damaged, so that the next update downloads
    // it again. This replaces the handler of an earlier Init().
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

void BaseAssetsManager::SetAssets(std::shared_ptr<Protocol::IAssets> package) {
    const std::string folder = package->ResourceDir();
    if (!folder.empty() && !Core::StaysInFolder(folder))
        throw engine::InvalidArgumentError("\"" + folder + "\" isn't a valid folder for a package");

    // Despite its name, `lastPath` stays the folder of the first package, which AddressableTransform() needs.
    // ResourceDir() still returns that folder when the second package is set.
    if (lastPath.empty()) lastPath = ResourceDir();
    assets = std::move(package);
    currentPath = folder;
    isMainModuleUnusable = false;
    ReadVersionList();
}

std::shared_ptr<engine::SceneLoad> BaseAssetsManager::LoadSceneAsync(const std::string& key,
                                                                     engine::SceneMode mode,
                                                                     bool activateOnLoad, int /*priority*/) {
    return Catalog().LoadScene(key, mode, activateOnLoad);
}

const engine::ScriptType& BaseAssetsManager::LoadMainModule() {
    // Read the modules' checksums again: an update may have changed them since SetAssets().
    ReadVersionList();
    hotfixAssembly = &LoadModule(hotfixDllName);
    const engine::ScriptType* entry = hotfixAssembly->FindType(m_entryClass);
    if (!entry) throw Core::CoreException(hotfixDllName + " has no " + m_entryClass);
    return *entry;
}

/// Despite its name, only notifies the module, which stays loaded.
void BaseAssetsManager::UnLoadScript() {
    if (const engine::ScriptType* entry = GetHotfixType(m_entryClass)) entry->CallStatic("DllUnLoaded");
}

void BaseAssetsManager::LoadComponentScript(const std::string& dllName,
                                            std::function<void(engine::ScriptModule&)> onLoaded) {
    LoadDependencyAssembly(dllName);
    engine::ScriptModule& module = LoadModule(IComponentHotUpdateManager::COMPONENT_PATH + dllName);
    if (onLoaded) onLoaded(module);
}

void BaseAssetsManager::LoadDependencyAssembly(const std::string& dllName) {
    const auto dependencies = ServiceManager::Get<IComponentHotUpdateManager>()->GetDependencyByName(dllName);
    for (const std::string& name : dependencies) {
        // Skip modules that are loaded already: several modules may need the same one, but its services can
        // be registered only once.
        if (allLoadedAssemblies.contains(name)) continue;

        const std::string path = IComponentHotUpdateManager::COMPONENT_PATH + name;
        const engine::ScriptModule& module = LoadModule(path);
        allLoadedAssemblies[name] = &module;
        LoggerUtils::Log("Load component dll finish: " + path, "componentHotUpdateManager", LoggerUtils::red);
        RegisterServices(module);
    }
}

/// Loads a module of the package. If the downloaded file can't be used, loads the shipped copy instead.
/// `modulePath` is relative to the package's folder.
engine::ScriptModule& BaseAssetsManager::LoadModule(const std::string& modulePath) {
    const std::string path = Core::FindPackageFile(currentPath, modulePath);
    const std::string shippedPath = PathUtils::GetStreamingFilePath(modulePath);
    const bool isDownloaded = path != shippedPath;
    if (!isDownloaded) return LoadShippedModule(shippedPath);

    const Core::UpdateItemInfo* listEntry = m_listed.Find(modulePath);
    try {
        return LoadDownloadedModule(path, listEntry);
    } catch (const std::runtime_error& error) {
        LoggerUtils::LogError(path + ": " + error.what());
        // Make the next update download a damaged file again.
        const bool isDamaged = listEntry && !Utility::FileUtils::CheckFileMD5(path, listEntry->Md5);
        if (isDamaged) Core::HotfixUpdate::MarkDamaged(path);

        const bool hasShippedCopy = PathUtils::GetDataFromStreamingAssets(shippedPath).has_value();
        if (!hasShippedCopy) throw;
    }

    const bool isMainModule = modulePath == hotfixDllName;
    if (isMainModule) {
        // The package's main module can't be used. So stop using its catalog, too: the package's UI windows
        // need its main module.
        isMainModuleUnusable = true;
        Catalog().Clear();
    }
    return LoadShippedModule(shippedPath);
}

/// Reads the package's files and their checksums into `m_listed`, from the version list on the device. If
/// there is none or it's damaged, `m_listed` becomes empty.
void BaseAssetsManager::ReadVersionList() {
    m_listed.Clear();
    const std::string path = PathInPackage(Core::HotfixUpdate::VersionConfig);
    engine::CatchAndLog(path, [&] {
        if (engine::files::Exists(path)) m_listed = Core::VersionList::Parse(engine::files::Read(path)).files;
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

void AssetsManager::Init(const std::string& moduleFile, const std::string& symbolFile, bool onlyShipped) {
    BaseAssetsManager::Init(moduleFile, symbolFile, onlyShipped);
    // From now on, let the space's catalog read the catalog file of the space's package. Remove the transform
    // first, since an earlier Init() may have added it already.
    Catalog().RemoveLocationTransform({this, &AssetsManager::AddressableTransform});
    Catalog().AddLocationTransform({this, &AssetsManager::AddressableTransform});

    // Forget the shipped catalog file, which the space's catalog has read at the start. Until there is a
    // package, keys are looked up in the client's catalog, which also has downloaded files.
    Catalog().Clear();
}

void AssetsManager::Reset() {
    // Remove the transform while Catalog::Reset() reads the catalog file. Otherwise, it would read the
    // package's file again.
    Catalog().RemoveLocationTransform({this, &AssetsManager::AddressableTransform});
    Catalog().Reset();
    Catalog().AddLocationTransform({this, &AssetsManager::AddressableTransform});
}

void AssetsManager::SetAssets(std::shared_ptr<Protocol::IAssets> package) {
    // Forget the catalog file of the previous package.
    Catalog().Clear();
    BaseAssetsManager::SetAssets(std::move(package));  // sets `currentPath` to the new package's folder
    Catalog().SetPackage(currentPath, useLocal);
}

void AssetsManager::LoadScript(std::function<void()> onLoaded) {
    // Clear the catalog, so that it's read again: UI windows may have used it before all files of the package
    // were downloaded.
    Catalog().Clear();
    const engine::ScriptType& entry = LoadMainModule();
    entry.CallStatic("DllLoaded");
    // Unlike in the client's own package, Main() has a second parameter here, which is always 0.
    entry.CallStatic("Main", {Utility::App::Platform(), 0});
    LoggerUtils::Log("Load End");
    if (onLoaded) onLoaded();
}

/// The catalog calls this before it reads a file.
std::string AssetsManager::AddressableTransform(const std::string& id) {
    if (IsCatalogFile(id)) return PathInPackage(id);

    // `id` may lead to the folder of the first package, `lastPath`. If the file isn't there, look for it in
    // the current package.
    const bool hasOtherPackage = !lastPath.empty() && currentPath != lastPath;
    if (!hasOtherPackage || engine::files::Exists(id)) return id;

    // Leave the path of the persistent data folder itself unchanged, even if it contains the same name.
    const std::string persistent = PathUtils::GetPersistentDataPath("");
    const size_t prefixSize = id.starts_with(persistent) ? persistent.size() : 0;
    return id.substr(0, prefixSize) + ReplaceFolder(id.substr(prefixSize), lastPath, currentPath);
}

// --- The client's own package

void InternalAssetsManager::Init(const std::string& moduleFile, const std::string& symbolFile,
                                 bool onlyShipped) {
    BaseAssetsManager::Init(moduleFile, symbolFile, onlyShipped);
    // From now on, let the client's catalog prefer the downloaded catalog file. Remove the transform first,
    // since an earlier Init() may have added it already.
    Catalog().RemoveLocationTransform({this, &InternalAssetsManager::InternalIdTransform});
    Catalog().AddLocationTransform({this, &InternalAssetsManager::InternalIdTransform});
}

void InternalAssetsManager::SetAssets(std::shared_ptr<Protocol::IAssets> package) {
    BaseAssetsManager::SetAssets(std::move(package));  // sets `currentPath` to the new package's folder
    // Switch to the downloaded catalog, if there is one. Load the shipped catalog as well, because the
    // downloaded one may be damaged or older than this client.
    Catalog().Clear();
    Catalog().LoadCatalog(engine::folders::Content() + "/catalog.json");
    Catalog().SetPackage(currentPath, useLocal);
    // Read which component modules the package has.
    ServiceManager::Get<IComponentHotUpdateManager>()->Init(currentPath, useLocal);
}

void InternalAssetsManager::LoadScript(std::function<void()> onLoaded) {
    LoadDependencyAssembly(hotfixDllName);
    const engine::ScriptType& entry = LoadMainModule();
    LoggerUtils::Log("load telvo start");
    entry.CallStatic("DllLoaded");
    entry.CallStatic("Main", {Utility::App::Platform()});
    LoggerUtils::Log("load telvo over");
    if (onLoaded) onLoaded();
}

/// The catalog calls this before it reads a file.
std::string InternalAssetsManager::InternalIdTransform(const std::string& id) {
    if (!IsCatalogFile(id)) return id;
    const std::string downloaded = PathInPackage(id);
    // If the downloaded main module can't be used, don't use the downloaded catalog either: its UI windows
    // need that module.
    const bool canUseDownloaded = !isMainModuleUnusable && engine::files::Exists(downloaded);
    return canUseDownloaded ? downloaded : id;
}

}  // namespace Telvo::APPFramework::Impl
