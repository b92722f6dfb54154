#include "client/world/native/NativeFunction.h"

#include <dlfcn.h>

#include <filesystem>
#include <map>
#include <string>

#include "engine/base/Settings.h"

namespace Telvo::Zuzi::QEL::Frame::Common {

namespace {

std::filesystem::path Folder() {
    if (const std::string& folder = engine::Settings::Get().libraries; !folder.empty()) return folder;
    return std::filesystem::read_symlink("/proc/self/exe").parent_path();
}

[[noreturn]] void Fail(const std::string& what) {
    const char* reason = dlerror();
    throw NativeError(what + (reason ? std::string(": ") + reason : ""));
}

}  // namespace

void* FindNativeFunction(const char* library, const char* name) {
    // Stay loaded until the process ends: callbacks and buffers may outlast their users.
    static std::map<std::string, void*> loaded;
    void*& handle = loaded[library];
    if (!handle) {
        const std::string file = "lib" + std::string(library) + ".so";
        handle = dlopen((Folder() / file).c_str(), RTLD_NOW | RTLD_LOCAL);
        if (!handle) Fail("No native library " + std::string(library));
    }
    void* function = dlsym(handle, name);
    if (!function) Fail("No native function " + std::string(name));
    return function;
}

}  // namespace Telvo::Zuzi::QEL::Frame::Common
