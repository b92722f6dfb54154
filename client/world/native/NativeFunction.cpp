#include "client/world/native/NativeFunction.h"

#include <dlfcn.h>

#include <filesystem>
#include <map>
#include <string>

#include "engine/base/Settings.h"

namespace Telvo::Zuzi::QEL::Frame::Common {

namespace {

std::filesystem::path LibraryFolder() {
    if (const std::string& folder = engine::Settings::Get().libraries; !folder.empty()) return folder;
    return std::filesystem::read_symlink("/proc/self/exe").parent_path();
}

[[noreturn]] void ThrowNativeError(const std::string& what) {
    const char* reason = dlerror();
    throw NativeError(what + (reason ? std::string(": ") + reason : ""));
}

}  // namespace

void* FindNativeFunction(const char* library, const char* name) {
    // Libraries are never unloaded, since late callbacks and buffers may still need them.
    static std::map<std::string, void*> loaded;
    void*& handle = loaded[library];
    if (!handle) {
        const std::string file = "lib" + std::string(library) + ".so";
        handle = dlopen((LibraryFolder() / file).c_str(), RTLD_NOW | RTLD_LOCAL);
        if (!handle) ThrowNativeError("Can't load the native library " + std::string(library));
    }
    void* function = dlsym(handle, name);
    if (!function) ThrowNativeError("Can't find the native function " + std::string(name));
    return function;
}

}  // namespace Telvo::Zuzi::QEL::Frame::Common
