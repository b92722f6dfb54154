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

/// Thrown if bytes can't be loaded as a module of this client. The message says why.
class ModuleError : public std::runtime_error {
public:
    using std::runtime_error::runtime_error;
};

/// A shared library of game logic that is part of downloaded content and loaded at run time. See
/// ModuleTable.h for how to write one. A module stays loaded until the process ends. Main thread only.
///
///     ScriptModule& module = ScriptModule::Load(files::Read(path), md5);
///     if (const ScriptType* main = module.FindType("Hotfix.DllMain")) main->CallStatic("Main", {platform});
class ScriptModule {
public:
    /// Loads a module from the bytes of its file. If the same bytes were loaded before, returns the existing
    /// module, whose variables keep their values. The bytes are only loaded again if a later module has
    /// replaced that one, by having the same name or a component of the same name.
    ///
    /// `checksum` is the expected MD5 or SHA-256 in hexadecimal; empty skips this check. Throws a ModuleError
    /// for bytes that don't match it or aren't a module for this client, before any of their code runs.
    static ScriptModule& Load(std::string_view bytes, std::string_view checksum = {});

    /// Returns all modules in the order in which they were loaded.
    static const std::vector<std::unique_ptr<ScriptModule>>& LoadedModules();
    /// Finds a class in all modules, beginning with the last one loaded. Returns null if no module has it.
    static const ScriptType* FindTypeAnywhere(std::string_view fullName);
    /// Returns the class of a component, or null if the component isn't from a module.
    static const ScriptType* TypeOf(const Component& component);

    /// Returns the name that the module gives itself, without a suffix such as ".dll".
    const std::string& Name() const;
    const ScriptType* FindType(std::string_view fullName) const;
    /// Returns the module's service fetchers; see ModuleTable::fetchers.
    const std::vector<std::any>& Fetchers() const;

private:
    ScriptModule(ModuleTable* table, std::string sha256) : m_table(table), m_sha256(std::move(sha256)) {}
    static ScriptModule* FindLoaded(const std::string& sha256);

    ModuleTable* m_table;
    const std::string m_sha256;
};

/// Only logs the call, and returns 0. Some downloaded packages contain metadata for compiled libraries, which
/// this client's modules don't need.
int RegisterLibraryMetadata(const std::string& name, std::string_view bytes);

}  // namespace engine
