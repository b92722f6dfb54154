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

// Device SDKs are written in Java. The client calls their classes and methods by name, and passes them
// objects of its own as listeners:
//
//     const JavaObject phone = java::New("com.maker.Phone");
//     phone.Call("setListener", JavaObject("com.maker.Listener", {{"onRing", [](const JavaArguments& with) {
//         Ring(with.At<std::string>(0));                  // runs on a thread of the SDK
//         return JavaValue();
//     }}}));
//     const auto number = phone.Call<std::string>("getNumber");
//
// On a device without Java, a library provides stand-ins for the classes: see java::RegisterClass().

namespace engine {

/// Thrown if a class or method doesn't exist, or if a value has the wrong type. An exception from the called
/// method itself reaches the caller unchanged.
class JavaError : public std::runtime_error {
public:
    using std::runtime_error::runtime_error;
};

class JavaArguments;
class JavaObject;

/// A Java value. Byte arrays are passed as `std::string`; null, and the result of a void method, as
/// `std::monostate`.
using JavaValue = std::variant<std::monostate, bool, int32_t, int64_t, float, std::string,
                               std::vector<std::string>, JavaObject>;

/// A reference to a Java object, which may be null. Copies refer to the same object.
class JavaObject {
public:
    using Method = std::function<JavaValue(const JavaArguments& arguments)>;
    using Methods = std::map<std::string, Method>;

    JavaObject() = default;
    /// Creates an object with these methods, for example a listener. They run on the thread that calls them.
    JavaObject(std::string type, Methods methods);

    explicit operator bool() const { return m_body != nullptr; }
    const std::string& Type() const;

    template <typename R = void, typename... Args>
    R Call(const std::string& method, const Args&... arguments) const;
    /// Calls a Java method, or its stand-in. Throws a JavaError if the object is null or has no such method.
    JavaValue Invoke(const std::string& method, const JavaArguments& arguments) const;

private:
    struct Body;

    std::shared_ptr<const Body> m_body;
};

class JavaArguments {
public:
    explicit JavaArguments(std::vector<JavaValue> values) : m_values(std::move(values)) {}

    size_t Count() const { return m_values.size(); }
    /// Returns an argument. Throws a JavaError if it's missing or has another type.
    template <typename T>
    T At(size_t index) const;

private:
    std::vector<JavaValue> m_values;
};

namespace java {

/// Returns whether the class exists.
bool HasClass(const std::string& type);
JavaObject Construct(const std::string& type, const JavaArguments& arguments);
JavaValue InvokeStatic(const std::string& type, const std::string& method, const JavaArguments& arguments);

/// Adds a stand-in for a Java class, for devices without Java. `methods`: its static methods; the one named
/// "new" is the constructor.
///
/// The stand-ins are in the library "libdevice_sdk.so", in the folder of the native libraries. When a Java
/// class is used for the first time, the library is loaded, and its `extern "C" void ProvideJavaClasses()` is
/// called to add them.
void RegisterClass(const std::string& type, JavaObject::Methods methods);

/// Converts an argument for a Java method. Texts of all types, such as literals, become a `std::string`.
template <typename T>
JavaValue ToValue(const T& value) {
    if constexpr (std::is_convertible_v<T, std::string_view>)
        return std::string(value);
    else
        return value;
}

/// Converts the result or an argument of a Java method to T. If T is void, ignores the value.
template <typename T>
T As(const JavaValue& value) {
    if constexpr (!std::is_void_v<T>) {
        if (const T* found = std::get_if<T>(&value)) return *found;
        // Null stands for an empty text, list or object, but not for a number or a bool.
        if (std::holds_alternative<std::monostate>(value) && !std::is_arithmetic_v<T>) return T();
        throw JavaError("A Java value has another type than the caller expects");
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

/// Returns the application's current activity, which is what Android calls the client's window.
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
