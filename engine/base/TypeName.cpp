#include "engine/base/TypeName.h"

namespace engine::detail {

/// Classes with common names, such as Item, stand in an `inline namespace OwnSymbols`: only for the linker,
/// which would otherwise take a script module's class of the same name for this one. It's no part of the
/// name.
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
