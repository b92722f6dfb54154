#include "client/world/native/NativeFunction.h"

#include <dlfcn.h>

#include <filesystem>
#include <map>
#include <string>

#include "engine/base/Settings.h"

namespace Telvo::Zuzi::QEL::Frame::Common {

namespace {

/// Returns the folder in the setting `libraries` or, if that is empty, the program's own folder.
std::filesystem::path LibraryFolder() {
    const std::string& folder = engine::Settings::Get().libraries;
    if (!folder.empty()) return folder;

    const std::filesystem::path program = std::filesystem::read_symlink("/proc/self/exe");
    return program.parent_path();
}

/// Throws an error with the text `what`, and the reason why the last call of dlopen() or dlsym() failed.
[[noreturn]] void ThrowNativeError(const std::string& what) {
    const char* reason = dlerror();
    throw NativeError(reason ? what + ": " + reason : what);
}

/// Returns the handle of a library for dlsym(). Loads the library if it isn't loaded yet.
void* LoadLibrary(const std::string& library) {
    // Libraries are never unloaded, since late callbacks and buffers may still need them.
    static std::map<std::string, void*> handles;
    void*& handle = handles[library];
    if (handle) return handle;

    const std::filesystem::path file = LibraryFolder() / ("lib" + library + ".so");
    handle = dlopen(file.c_str(), RTLD_NOW | RTLD_LOCAL);
    // After a failure, the handle in the map stays null, so the next call tries again.
    if (!handle) ThrowNativeError("Can't load the native library " + library);
    return handle;
}

}  // namespace

void* FindNativeFunction(const char* library, const char* name) {
    void* function = dlsym(LoadLibrary(library), name);
    if (!function) ThrowNativeError("Can't find the native function " + std::string(name));
    return function;
}

}  // namespace Telvo::Zuzi::QEL::Frame::Common
