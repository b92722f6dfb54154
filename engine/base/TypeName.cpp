#include "engine/base/TypeName.h"

namespace engine::detail {

/// Replaces "::" by dots and leaves out the inline namespace OwnSymbols, which isn't part of a class's public
/// name. Classes with common names, such as Item, are in this namespace, so that the linker doesn't mix them
/// up with classes of the same name in script modules.
std::string WithDots(std::string_view name) {
    constexpr std::string_view Unnamed = "OwnSymbols::";
    std::string result;
    for (size_t i = 0; i < name.size();) {
        if (name.substr(i).starts_with(Unnamed)) {
            i += Unnamed.size();
            continue;
        }
        const bool separator = name.substr(i, 2) == "::";
        result += separator ? '.' : name[i];
        i += separator ? 2 : 1;
    }
    return result;
}

}  // namespace engine::detail
