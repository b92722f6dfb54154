#pragma once

#include <any>
#include <memory>
#include <stdexcept>
#include <string>
#include <string_view>
#include <vector>

#include "engine/script/ScriptType.h"

namespace engine {

class ModuleTable;

/// Bytes that are no module for this client. The text says why.
class ModuleError : public std::runtime_error {
public:
    using std::runtime_error::runtime_error;
};

/// A library of game logic that came with content and was loaded while the client runs; see ModuleTable.h for
/// how one is written. Stays loaded until the process ends. Main thread only.
///
///     ScriptModule& module = ScriptModule::Load(files::Read(path), md5);
///     if (const ScriptType* main = module.FindType("Hotfix.DllMain")) main->CallStatic("Main", {platform});
class ScriptModule {
public:
    /// The same bytes again give the module that is there, with its variables as they are, unless another
    /// edition has taken its place since. With a checksum, MD5 or SHA-256 in hexadecimal, other bytes are
    /// refused. Throws a ModuleError before any code of refused bytes runs.
    static ScriptModule& Load(std::string_view bytes, std::string_view checksum = {});

    /// In the order loaded.
    static const std::vector<std::unique_ptr<ScriptModule>>& Loaded();
    /// In all modules, the last loaded first; none when no module has it.
    static const ScriptType* FindTypeAnywhere(std::string_view fullName);
    /// The class of a component; none when it is no module's.
    static const ScriptType* TypeOf(const Component& component);

    /// As the module calls itself, without a suffix.
    const std::string& Name() const;
    const ScriptType* FindType(std::string_view fullName) const;
    /// What registers its services, in order; the client's service registry knows their type.
    const std::vector<std::any>& Fetchers() const;

private:
    ScriptModule(ModuleTable* table, std::string sha256) : m_table(table), m_sha256(std::move(sha256)) {}
    /// None when these bytes aren't loaded, or don't count any more.
    static ScriptModule* FindLoaded(const std::string& sha256);

    ModuleTable* m_table;
    const std::string m_sha256;
};

/// Takes the description that some packages bring of a compiled library. Modules here need none, so it only
/// logs. Answers 0.
int RegisterLibraryMetadata(const std::string& name, std::string_view bytes);

}  // namespace engine
