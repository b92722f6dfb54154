#pragma once

#include <cstdint>
#include <stdexcept>
#include <tuple>

namespace Telvo::Zuzi::QEL::Frame::Common {

/// Thrown if a native library or one of its functions can't be found.
class NativeError : public std::runtime_error {
public:
    using std::runtime_error::runtime_error;
};

/// Returns the address of a function in a library such as "qelb_world". Loads the library on first use, from
/// the folder in the setting `libraries`, or from the program's own folder if the setting is empty. Throws a
/// NativeError if the library or the function is missing; the next call tries again.
void* FindNativeFunction(const char* library, const char* name);

template <typename Signature>
class NativeFunction;

/// A function in a native library. It's looked up by name when it's first called. If it's missing, only that
/// call fails, with a NativeError.
template <typename R, typename... Args>
class NativeFunction<R(Args...)> {
public:
    using Pointer = R (*)(Args...);
    using Arguments = std::tuple<Args...>;

    constexpr NativeFunction(const char* library, const char* name) : m_library(library), m_name(name) {}

    /// Replaces the function with another one. Null restores the library's own function.
    NativeFunction& operator=(Pointer function) {
        m_function = function;
        return *this;
    }

    /// Looks up the function, unless that has been done. Throws a NativeError if it's missing.
    void Bind() {
        if (!m_function) m_function = reinterpret_cast<Pointer>(FindNativeFunction(m_library, m_name));
    }
    R operator()(Args... args) {
        Bind();
        return m_function(args...);
    }

private:
    const char* m_library;
    const char* m_name;
    Pointer m_function = nullptr;
};

}  // namespace Telvo::Zuzi::QEL::Frame::Common
