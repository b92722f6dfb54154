#include "engine/device/Java.h"

#include <dlfcn.h>

#include <filesystem>
#include <mutex>

#include "engine/base/Log.h"
#include "engine/base/Settings.h"

namespace engine {

struct JavaObject::Body {
    std::string type;
    Methods methods;
};

JavaObject::JavaObject(std::string type, Methods methods)
    : m_body(std::make_shared<Body>(Body{std::move(type), std::move(methods)})) {}

const std::string& JavaObject::Type() const {
    static const std::string none;
    return m_body ? m_body->type : none;
}

JavaValue JavaObject::Invoke(const std::string& method, const JavaArguments& arguments) const {
    if (!m_body) throw JavaError("\"" + method + "\" was called on a null Java object");
    const auto found = m_body->methods.find(method);
    if (found == m_body->methods.end())
        throw JavaError("The Java class " + m_body->type + " has no method " + method);
    return found->second(arguments);
}

namespace java {

namespace {

struct Classes {
    std::mutex lock;
    std::map<std::string, JavaObject> known;
};
Classes& AllClasses() {
    static Classes& classes = *new Classes;
    return classes;
}

/// Loads the library with the stand-ins for Java classes, and lets it register them. The client calls device
/// SDKs through these classes, but this device has no Java.
void LoadStandIns() {
    std::filesystem::path folder = Settings::Get().libraries;
    if (folder.empty()) folder = std::filesystem::read_symlink("/proc/self/exe").parent_path();

    // Never unload the library: its objects and threads may outlive the code that uses them.
    void* library = dlopen((folder / "libdevice_sdk.so").c_str(), RTLD_NOW | RTLD_LOCAL);
    using Function = void (*)();
    Function provideJavaClasses = nullptr;
    if (library) provideJavaClasses = reinterpret_cast<Function>(dlsym(library, "ProvideJavaClasses"));

    if (provideJavaClasses)
        provideJavaClasses();
    else
        LogWarning("Can't load the device SDKs: {0}", dlerror());
}

/// Returns the stand-in for a Java class, which is an object with the static methods of that class. Returns
/// null if there is none.
JavaObject FindClass(const std::string& type) {
    static std::once_flag loaded;
    std::call_once(loaded, LoadStandIns);

    Classes& classes = AllClasses();
    std::lock_guard lock(classes.lock);
    const auto found = classes.known.find(type);
    return found == classes.known.end() ? JavaObject() : found->second;
}

}  // namespace

void RegisterClass(const std::string& type, JavaObject::Methods methods) {
    Classes& classes = AllClasses();
    std::lock_guard lock(classes.lock);
    classes.known[type] = JavaObject(type, std::move(methods));
}

bool HasClass(const std::string& type) { return static_cast<bool>(FindClass(type)); }

JavaObject Construct(const std::string& type, const JavaArguments& arguments) {
    return As<JavaObject>(InvokeStatic(type, "new", arguments));
}

/// Calls a static method. Throws a JavaError if the class is unknown or has no such method.
JavaValue InvokeStatic(const std::string& type, const std::string& method, const JavaArguments& arguments) {
    const JavaObject found = FindClass(type);
    if (!found) throw JavaError("There is no Java class " + type);
    return found.Invoke(method, arguments);
}

JavaObject CurrentActivity() { return CallStatic<JavaObject>("com.telvo.ostrel.Player", "currentActivity"); }

}  // namespace java

}  // namespace engine
