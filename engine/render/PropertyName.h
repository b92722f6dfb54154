#pragma once

#include <compare>
#include <cstdint>
#include <functional>
#include <string>
#include <string_view>

namespace engine {

/// The name of a shader value, texture or keyword, stored as a number that is quick to compare.
///
/// Text is converted automatically, but has to be looked up each time. Code that runs every frame should keep
/// a PropertyName instead.
class PropertyName {
public:
    PropertyName() = default;
    PropertyName(std::string_view name);
    PropertyName(const char* name) : PropertyName(std::string_view(name)) {}
    PropertyName(const std::string& name) : PropertyName(std::string_view(name)) {}

    const std::string& Text() const;
    /// Returns 0 for an empty name.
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
