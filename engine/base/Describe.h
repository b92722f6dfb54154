#pragma once

#include <boost/describe.hpp>
#include <boost/mp11.hpp>
#include <optional>
#include <string>
#include <string_view>

#include "engine/base/Text.h"

// To make the names of members and enum values known at run time, use Boost.Describe's macros:
//
//     struct Space { int64_t id = 0; std::string name; };
//     BOOST_DESCRIBE_STRUCT(Space, (), (id, name))
//
//     BOOST_DEFINE_ENUM_CLASS(Gender, Male, Female)          // or BOOST_DESCRIBE_ENUM(Gender, Male, Female)
//
// A class with private members uses BOOST_DESCRIBE_CLASS inside its body.

namespace engine {

template <typename T>
concept DescribedRecord = std::is_class_v<T> && boost::describe::has_describe_members<T>::value;
template <typename T>
concept DescribedEnum = std::is_enum_v<T> && boost::describe::has_describe_enumerators<T>::value;

/// Calls `visit(name, pointer to member)` for each data member, beginning with the members of described base
/// classes.
template <DescribedRecord T, typename Visit>
void ForEachMember(Visit&& visit) {
    using namespace boost::describe;
    boost::mp11::mp_for_each<describe_members<T, mod_any_access | mod_inherited>>(
        [&](auto member) { visit(std::string_view(member.name), member.pointer); });
}

/// Returns the name of an enum value, or its number as text if it has no name.
template <DescribedEnum E>
std::string EnumName(E value) {
    return boost::describe::enum_to_string(value, ToText(value).c_str());
}
/// Returns the enum value with exactly this name, or std::nullopt if there is none.
template <DescribedEnum E>
std::optional<E> EnumByName(std::string_view name) {
    std::optional<E> found;
    boost::mp11::mp_for_each<boost::describe::describe_enumerators<E>>([&](auto entry) {
        if (name == entry.name) found = entry.value;
    });
    return found;
}

}  // namespace engine
