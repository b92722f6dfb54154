#pragma once

#include <tuple>
#include <type_traits>
#include <vector>

#include "client/world/native/FunctionWrapper.h"

namespace Telvo::Zuzi::QEL::World::Core::Utils {

using Protocol::Defines::Text;

// How a value crosses the border. A pointer that comes from a callback or a getter stays as it is.

template <typename T>
requires std::is_arithmetic_v<T> || std::is_pointer_v<T> std::tuple<T> Cross(T value) { return {value}; }
inline std::tuple<int32_t> Cross(bool flag) { return {flag ? 1 : 0}; }
inline std::tuple<const char*> Cross(const Text& text) { return {text ? text->c_str() : nullptr}; }
/// An empty list is a pointer to one zero element with count 0.
template <typename T>
std::tuple<const T*, int32_t> Cross(const std::vector<T>& list) {
    static constexpr T zero{};
    return {list.empty() ? &zero : list.data(), static_cast<int32_t>(list.size())};
}

/// Calls a native function with the client's values.
template <typename Entry, typename... Args>
auto CallNative(Entry& entry, const Args&... args) {
    auto crossed = std::tuple_cat(Cross(args)...);
    static_assert(std::is_same_v<decltype(crossed), typename Entry::Arguments>,
                  "The values must have the types of the C function's arguments, in their order");
    return std::apply(entry, std::move(crossed));
}

// The operations that a native function can be: each is called with the client's values for the arguments.

/// Has no answer.
template <auto& Entry>
struct Command {
    template <typename... Args>
    void operator()(const Args&... args) const {
        CallNative(Entry, args...);
    }
};

/// Answers at once: fills `t`, a number, a text or a message. False, with `t` as it was, when there is
/// nothing.
template <auto& Entry>
struct Getter {
    template <typename T, typename... Args>
    bool operator()(T& t, const Args&... args) const {
        if constexpr (std::is_arithmetic_v<T>) {
            return CallNative(Entry, args..., &t) != 0;
        } else {
            Frame::Common::ScopedIntPtr buffer;
            int32_t length = 0;
            return CallNative(Entry, args..., &buffer.Data(), &length) != 0 &&
                   DataParser::Parse(buffer.Data(), length, t);
        }
    }
};

/// Answers later: calls its handler once, with a status and, where the answer has one, a message of the kind
/// T.
///
///     static constexpr Request<WorldAdapter::GetSpaceList, SCSpaceListRes> GetSpaceList{};
///
///     GetSpaceList([](int32_t status, std::shared_ptr<SCSpaceListRes> reply) { ... }, worldId);
template <auto& Entry, typename... T>
struct Request {
    template <typename... Args>
    void operator()(Function::Callback<T...> func, const Args&... args) const {
        // First of all: a function that isn't there must leave no handler behind.
        Entry.Bind();
        auto wrapper = std::make_shared<FunctionWrapper<T...>>(std::move(func));
        CallNative(Entry, args..., &FunctionAssistant<T...>::Callback,
                   Frame::Common::HostHandles::Register(std::move(wrapper)));
    }
};

}  // namespace Telvo::Zuzi::QEL::World::Core::Utils
