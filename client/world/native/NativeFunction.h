#pragma once

#include <cstdint>
#include <stdexcept>
#include <tuple>

namespace Telvo::Zuzi::QEL::Frame::Common {

/// A native library, or a function in it, that isn't there.
class NativeError : public std::runtime_error {
public:
    using std::runtime_error::runtime_error;
};

/// The address of a function of `library` ("qelb_world"), which is loaded on first use from the folder that
/// the setting `libraries` names. Throws a NativeError; the next call tries again.
void* FindNativeFunction(const char* library, const char* name);

template <typename Signature>
class NativeFunction;

/// One function of a native library, looked up by name when it is first called. What can't be found fails
/// that call with a NativeError and nothing else.
template <typename R, typename... Args>
class NativeFunction<R(Args...)> {
public:
    using Pointer = R (*)(Args...);
    using Arguments = std::tuple<Args...>;

    constexpr NativeFunction(const char* library, const char* name) : m_library(library), m_name(name) {}

    /// Puts another function in its place; none means the library's own again.
    NativeFunction& operator=(Pointer function) {
        m_function = function;
        return *this;
    }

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
