#pragma once

#include <tuple>
#include <type_traits>
#include <vector>

#include "client/world/native/FunctionWrapper.h"

namespace Telvo::Zuzi::QEL::World::Core::Utils {

using Protocol::Defines::Text;

// The ToNative() functions convert a C++ value to the arguments of a C function. Numbers and pointers are
// passed on unchanged. A pointer is a callback, a handle, or the address for a result.

template <typename T>
requires std::is_arithmetic_v<T> || std::is_pointer_v<T> std::tuple<T> ToNative(T value) { return {value}; }
inline std::tuple<int32_t> ToNative(bool flag) { return {flag ? 1 : 0}; }
inline std::tuple<const char*> ToNative(const Text& text) { return {text ? text->c_str() : nullptr}; }
/// Returns a pointer to the elements, and their number. For an empty list, the pointer points to a single
/// zero, because the world library doesn't accept null here.
template <typename T>
std::tuple<const T*, int32_t> ToNative(const std::vector<T>& list) {
    static constexpr T zero{};
    return {list.empty() ? &zero : list.data(), static_cast<int32_t>(list.size())};
}

/// Converts the C++ values in `args` to C types, and calls a native function with them.
template <typename Native, typename... Args>
auto CallNative(Native& function, const Args&... args) {
    auto nativeArgs = std::tuple_cat(ToNative(args)...);
    static_assert(std::is_same_v<decltype(nativeArgs), typename Native::Arguments>,
                  "The values must have the types of the C function's arguments, in their order");
    return std::apply(function, std::move(nativeArgs));
}

// The next three classes wrap the three kinds of native functions. Callers pass C++ values, which are
// converted to C types.

/// A native function without a response.
template <auto& Native>
struct Command {
    template <typename... Args>
    void operator()(const Args&... args) const {
        CallNative(Native, args...);
    }
};

/// A native function that returns its result immediately. A call stores the result in `result`, which is a
/// number, a text or a message. If there's no result, the call returns false and leaves `result` unchanged.
template <auto& Native>
struct Getter {
    /// Returns false and leaves `result` unchanged if there's no result. The native function then returns 0.
    template <typename T, typename... Args>
    bool operator()(T& result, const Args&... args) const {
        if constexpr (std::is_arithmetic_v<T>) {
            return CallNative(Native, args..., &result) != 0;
        } else {
            // The native function allocates the data. `buffer` frees it at the end.
            Frame::Common::ScopedIntPtr buffer;
            int32_t length = 0;
            const bool hasResult = CallNative(Native, args..., &buffer.Data(), &length) != 0;
            return hasResult && DataParser::Parse(buffer.Data(), length, result);
        }
    }
};

/// A native function whose response comes later. A call passes a handler, which is called once with a status
/// and, if there's a type T, the response's message.
///
///     static constexpr Request<WorldAdapter::GetSpaceList, SCSpaceListRes> GetSpaceList{};
///
///     GetSpaceList([](int32_t status, std::shared_ptr<SCSpaceListRes> reply) { ... }, worldId);
template <auto& Native, typename... T>
struct Request {
    template <typename... Args>
    void operator()(Function::Callback<T...> func, const Args&... args) const {
        // Find the function before registering the handler. If the function is missing, Bind() throws, and a
        // registered handler would never be released.
        Native.Bind();

        auto wrapper = std::make_shared<FunctionWrapper<T...>>(std::move(func));
        void* const handle = Frame::Common::HostHandles::Register(std::move(wrapper));
        CallNative(Native, args..., &FunctionAssistant<T...>::Callback, handle);
    }
};

}  // namespace Telvo::Zuzi::QEL::World::Core::Utils
