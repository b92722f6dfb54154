#include "client/framework/modules/AssemblyData.h"

#include "client/framework/LoggerUtils.h"
#include "client/framework/PathUtils.h"
#include "engine/device/Files.h"

namespace Telvo::APPFramework::Core {

using Utility::LoggerUtils;
using Utility::PathUtils;

std::map<std::string, std::string> AssemblyData::s_assetDatas;
bool AssemblyData::loadlocal = false;

engine::ScriptModule& AssemblyData::LoadAssembly(
    const std::string& dllPath, const std::string& checksum,
    const std::function<void(engine::ScriptModule&)>& loadAssComplete) {
    LoggerUtils::Log("Load assembly path: " + dllPath, "AssemblyData", LoggerUtils::red);
    if (!loadlocal) LoadAOTMetadata();
    // On some platforms, the location of a shipped file isn't a path but a "file://" address, which
    // files::Read() can't read.
    std::optional<std::string> bytes;
    if (dllPath.find("file://") != std::string::npos) bytes = PathUtils::GetDataFromStreamingAssets(dllPath);
    if (!bytes) bytes = engine::files::Read(dllPath);
    engine::ScriptModule& module = engine::ScriptModule::Load(*bytes, checksum);
    s_assetDatas[dllPath] = std::move(*bytes);
    if (loadAssComplete) loadAssComplete(module);
    return module;
}

void AssemblyData::LoadAOTMetadata() {
    loadlocal = true;
    for (const std::string name : AOTMetaAssemblyNames) {
        const std::string path = PathUtils::GetStreamingFilePath(name) + ".bytes";
        const std::string& bytes = s_assetDatas[name] =
            PathUtils::GetDataFromStreamingAssets(path).value_or("");
        LoggerUtils::Log(engine::Format("load sysdll aot data {0} done:{1}", path, bytes.size()));
    }
    for (const std::string name : AOTMetaAssemblyNames) {
        const int result = engine::RegisterLibraryMetadata(name, s_assetDatas[name]);
        LoggerUtils::Log(
            engine::Format("LoadMetadataForAOTAssembly:{0}. mode:{1} ret:{2}", name, "SuperSet", result));
    }
}

const std::string* AssemblyData::GetAssetData(const std::string& name) {
    const auto found = s_assetDatas.find(name);
    return found == s_assetDatas.end() ? nullptr : &found->second;
}

}  // namespace Telvo::APPFramework::Core
