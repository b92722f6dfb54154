#pragma once

#include <functional>
#include <map>
#include <string>

#include "engine/script/ScriptModule.h"

namespace Telvo::APPFramework::Core {

/// Loads script modules, and before the first one what packages say about the platform's own libraries. Main
/// thread only.
class AssemblyData {
public:
    static constexpr const char* AOTMetaAssemblyNames[] = {"mscorlib.dll", "System.dll", "System.Core.dll"};

    /// Throws a FileError when the file can't be read, and a ModuleError when its bytes don't match the
    /// checksum or are no module; an empty checksum is for what was shipped. Module files hold their symbols
    /// themselves.
    static engine::ScriptModule& LoadAssembly(
        const std::string& dllPath, const std::string& checksum,
        const std::function<void(engine::ScriptModule&)>& loadAssComplete = nullptr);
    /// The bytes of a loaded module by its path, or of a library's description by its name; none when
    /// unknown.
    static const std::string* GetAssetData(const std::string& name);

private:
    static void LoadAOTMetadata();

    static std::map<std::string, std::string> s_assetDatas;
    static bool loadlocal;
};

}  // namespace Telvo::APPFramework::Core
