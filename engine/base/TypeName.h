#pragma once

#include <string>
#include <string_view>

namespace engine {

namespace detail {

template <typename T>
constexpr std::string_view CompilersTypeName() {
    // The compiler's text for this function contains "[with T = engine::Lamp; ...]" or "[T = engine::Lamp]".
    constexpr std::string_view signature = __PRETTY_FUNCTION__;
    constexpr std::string_view beforeName = "T = ";
    constexpr size_t begin = signature.find(beforeName) + beforeName.size();
    return signature.substr(begin, signature.find_first_of(";]", begin) - begin);
}

std::string WithDots(std::string_view name);

}  // namespace detail

/// Returns a type's full name with dots between the namespaces: "Telvo.APPFramework.Protocol.IEventManager".
///
/// Registries, scene files and modules use this name as a key. It's the same in every loaded library.
template <typename T>
const std::string& TypeName() {
    static const std::string name = detail::WithDots(detail::CompilersTypeName<T>());
    return name;
}

}  // namespace engine
