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

/// Stands in the engine and in every module. It ends with the headers that they were compiled against, in
/// short; see Mark.cmake.
extern "C" const char ScriptModuleMark[];

namespace engine {

namespace {

std::vector<std::unique_ptr<ScriptModule>>& Modules() {
    static auto& modules = *new std::vector<std::unique_ptr<ScriptModule>>;
    return modules;
}

void CheckSum(std::string_view bytes, std::string_view checksum) {
    if (checksum.empty()) return;
    const std::string actual = ToHex(checksum.size() == 32 ? Md5(bytes) : Sha256(bytes));
    if (!EqualsIgnoringCase(actual, checksum)) throw ModuleError("The module doesn't match its checksum");
}

/// The list of a library's sections stands at the end of its file, so a file that was cut short lacks it. The
/// linker would read on behind the end.
bool IsWholeLibrary(std::string_view bytes) {
    Elf64_Ehdr header;
    if (bytes.size() < sizeof header) return false;
    std::memcpy(&header, bytes.data(), sizeof header);
    return std::memcmp(header.e_ident, ELFMAG, SELFMAG) == 0 && header.e_shoff <= bytes.size() &&
           bytes.size() - header.e_shoff >= size_t(header.e_shnum) * header.e_shentsize;
}

/// Loading runs a library's first code, so this looks at the file itself. A module made for other headers
/// would misread the client's objects.
void CheckInterface(std::string_view bytes) {
    const std::string_view own = ScriptModuleMark;
    const size_t length = own.rfind(' ') + 1;
    const size_t found = bytes.find(own.substr(0, length));
    if (!IsWholeLibrary(bytes) || found == bytes.npos) throw ModuleError("This is no script module");
    std::string_view interface = bytes.substr(found, own.size()).substr(length);
    interface = interface.substr(0, interface.find('\0'));
    if (interface != own.substr(length)) {
        throw ModuleError(Format("The module was made for interface {0}, and this client has {1}", interface,
                                 own.substr(length)));
    }
}

/// Puts the bytes into a file of its own in memory. It stays open: the linker knows a library by this path,
/// and would take a later one under the same number for the same library.
std::string InMemory(std::string_view bytes) {
    const int file = memfd_create("script module", MFD_CLOEXEC);
    if (file < 0) throw FileError::FromErrno(errno, "memory");
    while (!bytes.empty()) {
        const ssize_t count = write(file, bytes.data(), bytes.size());
        if (count < 0 && errno != EINTR) {
            const int error = errno;
            close(file);
            throw FileError::FromErrno(error, "memory");
        }
        if (count > 0) bytes.remove_prefix(static_cast<size_t>(count));
    }
    return "/proc/self/fd/" + std::to_string(file);
}

}  // namespace

ScriptModule* ScriptModule::FindLoaded(const std::string& sha256) {
    const auto& modules = Modules();
    const auto same = std::find_if(modules.rbegin(), modules.rend(),
                                   [&](const auto& module) { return module->m_sha256 == sha256; });
    if (same == modules.rend()) return nullptr;
    const bool replaced =
        std::any_of(modules.rbegin(), same,
                    [&](const auto& later) { return later->Name() == (*same)->Name(); }) ||
        // Another module may have brought a component of the same name since.
        std::ranges::any_of((*same)->m_table->types, [](const auto& type) {
            return type->Component() && ComponentType::Find(type->Name()) != type->Component();
        });
    return replaced ? nullptr : same->get();
}

ScriptModule& ScriptModule::Load(std::string_view bytes, std::string_view checksum) {
    CheckSum(bytes, checksum);
    CheckInterface(bytes);
    std::string sha256 = ToHex(Sha256(bytes));
    if (ScriptModule* loaded = FindLoaded(sha256)) return *loaded;
    void* library = dlopen(InMemory(bytes).c_str(), RTLD_NOW | RTLD_LOCAL | RTLD_NODELETE);
    if (!library) throw ModuleError(Format("The module can't be loaded: {0}", dlerror()));
    const auto entry = reinterpret_cast<ModuleTable* (*)()>(dlsym(library, "ScriptModule"));
    if (!entry) throw ModuleError("This is no script module");
    Modules().push_back(std::unique_ptr<ScriptModule>(new ScriptModule(entry(), std::move(sha256))));
    return *Modules().back();
}

const std::vector<std::unique_ptr<ScriptModule>>& ScriptModule::Loaded() { return Modules(); }

const ScriptType* ScriptModule::FindTypeAnywhere(std::string_view fullName) {
    for (size_t i = Modules().size(); i-- > 0;) {
        if (const ScriptType* type = Modules()[i]->FindType(fullName)) return type;
    }
    return nullptr;
}

const ScriptType* ScriptModule::TypeOf(const Component& component) {
    for (const auto& module : Modules()) {
        for (const auto& type : module->m_table->types) {
            if (type->Component() == &component.Type()) return type.get();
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
