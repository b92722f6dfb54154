#pragma once

#include <compare>
#include <cstdint>
#include <functional>
#include <string>
#include <string_view>

namespace engine {

/// The name of a shader value, texture or keyword, as a number that is quick to compare.
///
/// Made from text wherever a name is wanted. Code that runs every frame keeps one.
class PropertyName {
public:
    PropertyName() = default;
    PropertyName(std::string_view name);
    PropertyName(const char* name) : PropertyName(std::string_view(name)) {}
    PropertyName(const std::string& name) : PropertyName(std::string_view(name)) {}

    const std::string& Text() const;
    /// 0 for no name.
    int Id() const { return m_id; }
    auto operator<=>(const PropertyName&) const = default;

private:
    int m_id = 0;
};

}  // namespace engine

template <>
struct std::hash<engine::PropertyName> {
    size_t operator()(engine::PropertyName name) const { return static_cast<size_t>(name.Id()); }
};
