#include "client/framework/modules/AssemblyData.h"

#include "client/framework/LoggerUtils.h"
#include "client/framework/PathUtils.h"
#include "engine/device/Files.h"

namespace Telvo::APPFramework::Core {

using Utility::LoggerUtils;
using Utility::PathUtils;

namespace {

/// Returns the contents of a module's file. Throws a FileError if it can't be read.
std::string ReadModule(const std::string& path) {
    // On some platforms, the location of a shipped file isn't a path but a "file://" address, which
    // files::Read() can't read.
    const bool isAddress = path.find("file://") != std::string::npos;
    if (isAddress) {
        if (std::optional<std::string> bytes = PathUtils::GetDataFromStreamingAssets(path)) {
            return std::move(*bytes);
        }
        // After a failure, go on to files::Read(), which throws the error for this address.
    }
    return engine::files::Read(path);
}

}  // namespace

std::map<std::string, std::string> AssemblyData::s_loadedFiles;
bool AssemblyData::s_hasLibraryMetadata = false;

engine::ScriptModule& AssemblyData::LoadAssembly(const std::string& dllPath, const std::string& checksum,
                                                 const std::function<void(engine::ScriptModule&)>& onLoaded) {
    LoggerUtils::Log("Load assembly path: " + dllPath, "AssemblyData", LoggerUtils::red);
    // Once, before the first module, load the metadata of the platform's own libraries.
    if (!s_hasLibraryMetadata) LoadAOTMetadata();

    std::string bytes = ReadModule(dllPath);
    engine::ScriptModule& module = engine::ScriptModule::Load(bytes, checksum);
    s_loadedFiles[dllPath] = std::move(bytes);  // for GetAssetData()
    if (onLoaded) onLoaded(module);
    return module;
}

/// Reads the shipped metadata of the platform's own libraries, such as "System.dll", for GetAssetData(), and
/// passes it to the engine. This client's modules don't need it, so they also load if a file is missing.
void AssemblyData::LoadAOTMetadata() {
    s_hasLibraryMetadata = true;
    for (const std::string name : AOTMetaAssemblyNames) {
        const std::string path = PathUtils::GetStreamingFilePath(name) + ".bytes";
        s_loadedFiles[name] = PathUtils::GetDataFromStreamingAssets(path).value_or("");
        const size_t size = s_loadedFiles[name].size();
        LoggerUtils::Log(engine::Format("load sysdll aot data {0} done:{1}", path, size));
    }

    for (const std::string name : AOTMetaAssemblyNames) {
        const int result = engine::RegisterLibraryMetadata(name, s_loadedFiles[name]);
        LoggerUtils::Log(
            engine::Format("LoadMetadataForAOTAssembly:{0}. mode:SuperSet ret:{1}", name, result));
    }
}

const std::string* AssemblyData::GetAssetData(const std::string& name) {
    const auto found = s_loadedFiles.find(name);
    return found == s_loadedFiles.end() ? nullptr : &found->second;
}

}  // namespace Telvo::APPFramework::Core
