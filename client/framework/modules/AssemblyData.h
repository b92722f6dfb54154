#pragma once

#include <functional>
#include <map>
#include <string>

#include "engine/script/ScriptModule.h"

namespace Telvo::APPFramework::Core {

/// Loads script modules. Before loading the first module, also reads the shipped metadata of the platform's
/// own libraries, if there is any. Main thread only.
class AssemblyData {
public:
    static constexpr const char* AOTMetaAssemblyNames[] = {"mscorlib.dll", "System.dll", "System.Core.dll"};

    /// Loads a module, and passes it to `onLoaded` before this function returns. `checksum` is the expected
    /// MD5 of the file. Only shipped modules may be loaded with an empty checksum, which skips the check.
    /// There are no separate symbol files: modules contain their symbols.
    ///
    /// Throws a FileError if the file can't be read, and a ModuleError if it doesn't match the checksum or
    /// isn't a module.
    static engine::ScriptModule& LoadAssembly(
        const std::string& dllPath, const std::string& checksum,
        const std::function<void(engine::ScriptModule&)>& onLoaded = nullptr);
    /// Returns the contents of a loaded file, or null if it isn't loaded. `name` is the path of a module or,
    /// for library metadata, one of AOTMetaAssemblyNames.
    static const std::string* GetAssetData(const std::string& name);

private:
    static void LoadAOTMetadata();

    static std::map<std::string, std::string> s_loadedFiles;
    /// Whether LoadAOTMetadata() has run.
    static bool s_hasLibraryMetadata;
};

}  // namespace Telvo::APPFramework::Core
