#include "engine/script/ScriptModule.h"

#include <dlfcn.h>
#include <elf.h>
#include <sys/mman.h>
#include <unistd.h>

#include <algorithm>
#include <cstring>

#include "engine/base/Crypto.h"
#include "engine/base/Errors.h"
#include "engine/base/Log.h"
#include "engine/base/Text.h"
#include "engine/scene/ComponentType.h"
#include "engine/script/ModuleTable.h"

/// The interface mark of this client: a text that ends in a hash of the headers that modules can include.
/// Each module contains the mark of the headers with which it was compiled; see InterfaceMark.cmake.
extern "C" const char ScriptModuleMark[];

namespace engine {

namespace {

/// Returns the loaded modules. The list is never destroyed, since modules stay loaded until the process ends.
std::vector<std::unique_ptr<ScriptModule>>& Modules() {
    static auto& modules = *new std::vector<std::unique_ptr<ScriptModule>>;
    return modules;
}

/// Throws a ModuleError if `checksum` isn't the MD5 or SHA-256 of the bytes, in hexadecimal. An empty
/// `checksum` skips this check.
void VerifyChecksum(std::string_view bytes, std::string_view checksum) {
    if (checksum.empty()) return;
    constexpr size_t Md5Length = 32;
    const std::string actual = ToHex(checksum.size() == Md5Length ? Md5(bytes) : Sha256(bytes));
    if (!EqualsIgnoringCase(actual, checksum)) throw ModuleError("The module doesn't match its checksum");
}

/// Returns whether a library's file is complete. A truncated file lacks the table of sections, which is at
/// the end. dlopen() would read beyond the end of such a file.
bool IsWholeLibrary(std::string_view bytes) {
    Elf64_Ehdr header;
    if (bytes.size() < sizeof header) return false;
    std::memcpy(&header, bytes.data(), sizeof header);
    const bool isLibrary = std::memcmp(header.e_ident, ELFMAG, SELFMAG) == 0;
    if (!isLibrary) return false;

    const size_t tableStart = header.e_shoff;
    const size_t tableSize = size_t(header.e_shnum) * header.e_shentsize;
    return tableStart <= bytes.size() && bytes.size() - tableStart >= tableSize;
}

/// Throws a ModuleError if the module was compiled with other headers than this client, because such a module
/// would misread the client's objects. Searches the file's bytes for its ScriptModuleMark, because dlopen()
/// would already run code of the module.
void CheckInterface(std::string_view bytes) {
    // A mark is a text that all modules have in common, followed by the hash of the headers.
    const std::string_view ownMark = ScriptModuleMark;
    const size_t hashStart = ownMark.rfind(' ') + 1;
    const std::string_view commonText = ownMark.substr(0, hashStart), ownHash = ownMark.substr(hashStart);

    const size_t found = bytes.find(commonText);
    if (!IsWholeLibrary(bytes) || found == bytes.npos)
        throw ModuleError("The file isn't a script module, or is truncated");

    std::string_view hash = bytes.substr(found + hashStart, ownHash.size());
    hash = hash.substr(0, hash.find('\0'));  // the module's hash may be shorter
    if (hash != ownHash) {
        throw ModuleError(
            Format("The module was made for interface {0}, and this client has {1}", hash, ownHash));
    }
}

/// Writes the bytes to a new file in memory and returns its path. Leaves the file open, so that later modules
/// get other paths. For the same path, dlopen() would return the library that is already loaded.
std::string WriteMemoryFile(std::string_view bytes) {
    const int file = memfd_create("script module", MFD_CLOEXEC);
    if (file < 0) throw FileError::FromErrno(errno, "memory");
    while (!bytes.empty()) {
        const ssize_t count = write(file, bytes.data(), bytes.size());
        if (count < 0 && errno != EINTR) {
            const int error = errno;  // close() may change it
            close(file);
            throw FileError::FromErrno(error, "memory");
        }
        if (count > 0) bytes.remove_prefix(static_cast<size_t>(count));
    }
    return "/proc/self/fd/" + std::to_string(file);
}

}  // namespace

/// Returns the module with this hash. Returns null if it isn't loaded, or if a later module has replaced its
/// classes: it must be loaded again then, so that its own classes are used.
ScriptModule* ScriptModule::FindLoaded(const std::string& sha256) {
    const auto& modules = Modules();
    const auto found = std::find_if(modules.rbegin(), modules.rend(),
                                    [&](const auto& module) { return module->m_sha256 == sha256; });
    if (found == modules.rend()) return nullptr;
    ScriptModule& module = **found;

    // The search began with the last module, so those before `found` were loaded later.
    const bool isModuleReplaced = std::any_of(modules.rbegin(), found, [&](const auto& laterModule) {
        return laterModule->Name() == module.Name();
    });
    if (isModuleReplaced) return nullptr;

    // A later module may also have registered a component with the name of one of this module's components.
    const auto isReplaced = [](const std::unique_ptr<ScriptType>& type) {
        const ComponentType* component = type->AsComponentType();
        return component && ComponentType::Find(type->Name()) != component;
    };
    const bool hasReplacedComponent = std::ranges::any_of(module.m_table->types, isReplaced);
    return hasReplacedComponent ? nullptr : &module;
}

ScriptModule& ScriptModule::Load(std::string_view bytes, std::string_view checksum) {
    VerifyChecksum(bytes, checksum);
    CheckInterface(bytes);

    std::string sha256 = ToHex(Sha256(bytes));
    if (ScriptModule* loaded = FindLoaded(sha256)) return *loaded;

    void* library = dlopen(WriteMemoryFile(bytes).c_str(), RTLD_NOW | RTLD_LOCAL | RTLD_NODELETE);
    if (!library) throw ModuleError(Format("The module can't be loaded: {0}", dlerror()));

    // The macro SCRIPT_MODULE defines this function in each module.
    using CreateTable = ModuleTable* (*)();
    const auto createTable = reinterpret_cast<CreateTable>(dlsym(library, "ScriptModule"));
    if (!createTable) throw ModuleError("The file isn't a script module, or is truncated");

    ModuleTable* table = createTable();
    Modules().push_back(std::unique_ptr<ScriptModule>(new ScriptModule(table, std::move(sha256))));
    return *Modules().back();
}

const std::vector<std::unique_ptr<ScriptModule>>& ScriptModule::LoadedModules() { return Modules(); }

const ScriptType* ScriptModule::FindTypeAnywhere(std::string_view fullName) {
    // Begin with the last module: a later one replaces the classes of earlier ones.
    const auto& modules = Modules();
    for (auto module = modules.rbegin(); module != modules.rend(); ++module) {
        if (const ScriptType* type = (*module)->FindType(fullName)) return type;
    }
    return nullptr;
}

const ScriptType* ScriptModule::TypeOf(const Component& component) {
    for (const auto& module : Modules()) {
        for (const auto& type : module->m_table->types) {
            if (type->AsComponentType() == &component.Type()) return type.get();
        }
    }
    return nullptr;
}

const std::string& ScriptModule::Name() const { return m_table->name; }

const ScriptType* ScriptModule::FindType(std::string_view fullName) const {
    for (const auto& type : m_table->types) {
        if (type->Name() == fullName) return type.get();
    }
    return nullptr;
}

const std::vector<std::any>& ScriptModule::Fetchers() const { return m_table->fetchers; }

int RegisterLibraryMetadata(const std::string& name, std::string_view bytes) {
    LogInfo("The metadata of {0}, {1} bytes, isn't needed", name, bytes.size());
    return 0;
}

}  // namespace engine
