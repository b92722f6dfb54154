#include "client/framework/modules/ComponentHotUpdateManager.h"

#include "client/framework/LoggerUtils.h"
#include "client/framework/PathUtils.h"
#include "client/framework/modules/PackageFiles.h"
#include "engine/base/JsonMapping.h"
#include "engine/device/Files.h"

namespace Telvo::APPFramework::ComponentHotUpdate {

namespace {

void Log(const std::string& message) {
    Utility::LoggerUtils::Log(message, "componentHotUpdateManager", Utility::LoggerUtils::red);
}

}  // namespace

std::string ComponentManifest::ToString() const { return engine::ToJson(*this).Write(); }

void ComponentHotUpdateManager::Init(const std::string& folder, bool isLocalAssets) {
    assetsFolder = folder;
    localAssets = isLocalAssets;
    // Keep the manifest from an earlier call, unless its file is gone: at its start, the client deletes a
    // downloaded package that can't be used. The manifest then names modules that no longer exist.
    const bool isManifestValid = componentManifest && engine::files::Exists(m_manifestPath);
    if (isManifestValid) return;

    componentManifest.reset();
    m_manifestPath =
        Core::FindPackageFile(assetsFolder, std::string(COMPONENT_PATH) + COMPONENT_MANIFEST_NAME);
    const std::string text = Utility::PathUtils::GetDataFromStreamingAssets(m_manifestPath).value_or("");
    Log("Load manifestData finish: " + text);
    if (text.empty()) return;
    componentManifest =
        engine::FromJson<ComponentManifest>(engine::JsonData::Parse(text), engine::KeyCase::Ignored);
}

void ComponentHotUpdateManager::LoadDependencyAssemblies(
    const std::string& dllName, const std::function<void(const std::string& path)>& load) {
    const Names names = GetDependencyByName(dllName);
    Log(engine::Format("Load dependency component dll start. dllName: {0} dependency Length: {1}", dllName,
                       names.size()));
    for (const std::string& name : names) load(Core::FindPackageFile(assetsFolder, COMPONENT_PATH + name));
}

std::optional<ComponentHotUpdateManager::Names> ComponentHotUpdateManager::GetHotUpdateAssemblies() const {
    if (!componentManifest) return std::nullopt;
    return componentManifest->hotupdate_dlls;
}

/// Appends a module to `result`, after all modules that it needs. Skips modules that are in `visited`
/// already, so cycles do no harm.
void ComponentHotUpdateManager::AppendWithDependencies(const std::string& name,
                                                       std::set<std::string>& visited, Names& result) const {
    const bool isNew = visited.insert(name).second;
    if (!isNew) return;

    if (const Names* dependencies = componentManifest->dependencys.Find(name)) {
        for (const std::string& dependency : *dependencies)
            AppendWithDependencies(dependency, visited, result);
    }
    result.push_back(name);
}

ComponentHotUpdateManager::Names ComponentHotUpdateManager::GetDependencyByName(
    const std::string& dllName) const {
    if (!componentManifest) return {};
    // The two log lines mark the beginning and the end of the search.
    Utility::LoggerUtils::Log("GetDependencyByName111111111");
    Names result;
    std::set<std::string> visited;
    if (componentManifest->dependencys.Has(dllName)) AppendWithDependencies(dllName, visited, result);
    Utility::LoggerUtils::Log(engine::Format("GetDependencyByName222: len:{0}", result.size()));
    // The module itself was appended, too.
    std::erase(result, dllName);
    return result;
}

ComponentHotUpdateManager::Names ComponentHotUpdateManager::GetAllDependency() const {
    Names result;
    std::set<std::string> visited;
    if (componentManifest) {
        for (const auto& [name, dependencies] : componentManifest->dependencys)
            AppendWithDependencies(name, visited, result);
    }
    return result;
}

}  // namespace Telvo::APPFramework::ComponentHotUpdate
