#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <stdexcept>
#include <string>
#include <string_view>
#include <type_traits>
#include <utility>
#include <variant>
#include <vector>

// Device SDKs speak Java. The client calls them by the names of classes and methods, and hands them objects
// of its own to call back:
//
//     const JavaObject phone = java::New("com.maker.Phone");
//     phone.Call("setListener", JavaObject("com.maker.Listener", {{"onRing", [](const JavaArguments& with) {
//         Ring(with.At<std::string>(0));                  // on whatever thread the SDK has
//         return JavaValue();
//     }}}));
//     const auto number = phone.Call<std::string>("getNumber");
//
// Where there is no Java, a library of stand-ins provides the classes: see java::Provide().

namespace engine {

/// A class or method that isn't there, a value of another kind, or what the SDK threw.
class JavaError : public std::runtime_error {
public:
    using std::runtime_error::runtime_error;
};

class JavaArguments;
class JavaObject;

/// Bytes travel as text, null and "no result" as none.
using JavaValue = std::variant<std::monostate, bool, int32_t, int64_t, float, std::string,
                               std::vector<std::string>, JavaObject>;

/// A handle to an object; copies name the same one. May be none.
class JavaObject {
public:
    using Method = std::function<JavaValue(const JavaArguments& arguments)>;
    using Methods = std::map<std::string, Method>;

    JavaObject() = default;
    /// An object that the methods make up. They run on the caller's thread.
    JavaObject(std::string type, Methods methods);

    explicit operator bool() const { return m_body != nullptr; }
    const std::string& Type() const;

    template <typename R = void, typename... Args>
    R Call(const std::string& method, const Args&... arguments) const;
    JavaValue Invoke(const std::string& method, const JavaArguments& arguments) const;

private:
    struct Body;

    std::shared_ptr<const Body> m_body;
};

class JavaArguments {
public:
    explicit JavaArguments(std::vector<JavaValue> values) : m_values(std::move(values)) {}

    size_t Count() const { return m_values.size(); }
    /// Throws a JavaError for a missing one and for another kind.
    template <typename T>
    T At(size_t index) const;

private:
    std::vector<JavaValue> m_values;
};

namespace java {

/// Whether there is such a class.
bool Knows(const std::string& type);
JavaObject Construct(const std::string& type, const JavaArguments& arguments);
JavaValue InvokeStatic(const std::string& type, const std::string& method, const JavaArguments& arguments);

/// For a library of stand-ins: what a class can do without an object. The method "new" makes one.
///
/// Its file is "libdevice_sdk.so" in the folder of the native libraries. It's loaded when a class is first
/// asked for, and has to export `extern "C" void ProvideJavaClasses()`.
void Provide(const std::string& type, JavaObject::Methods methods);

template <typename T>
JavaValue ToValue(const T& value) {
    if constexpr (std::is_convertible_v<T, std::string_view>)
        return std::string(value);
    else
        return value;
}

template <typename T>
T As(const JavaValue& value) {
    if constexpr (!std::is_void_v<T>) {
        if (const T* found = std::get_if<T>(&value)) return *found;
        if (std::holds_alternative<std::monostate>(value) && !std::is_arithmetic_v<T>) return T();
        throw JavaError("A Java value is of another kind");
    }
}

template <typename... Args>
JavaObject New(const std::string& type, const Args&... arguments) {
    return Construct(type, JavaArguments({ToValue(arguments)...}));
}
template <typename R = void, typename... Args>
R CallStatic(const std::string& type, const std::string& method, const Args&... arguments) {
    return As<R>(InvokeStatic(type, method, JavaArguments({ToValue(arguments)...})));
}

/// What Android calls the application's activity: the client's window on the device.
JavaObject CurrentActivity();

}  // namespace java

template <typename R, typename... Args>
R JavaObject::Call(const std::string& method, const Args&... arguments) const {
    return java::As<R>(Invoke(method, JavaArguments({java::ToValue(arguments)...})));
}

template <typename T>
T JavaArguments::At(size_t index) const {
    if (index >= m_values.size()) throw JavaError("A Java argument is missing");
    return java::As<T>(m_values[index]);
}

}  // namespace engine
