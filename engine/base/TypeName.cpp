#include "engine/base/TypeName.h"

namespace engine::detail {

/// Replaces "::" by dots and leaves out the inline namespace OwnSymbols, which isn't part of a class's public
/// name. Classes with common names, such as Item, are in this namespace, so that the linker doesn't mix them
/// up with classes of the same name in script modules.
std::string WithDots(std::string_view name) {
    constexpr std::string_view Omitted = "OwnSymbols::";
    std::string result;
    for (size_t i = 0; i < name.size();) {
        const std::string_view rest = name.substr(i);
        if (rest.starts_with(Omitted)) {
            i += Omitted.size();
        } else if (rest.starts_with("::")) {
            result += '.';
            i += 2;
        } else {
            result += name[i];
            ++i;
        }
    }
    return result;
}

}  // namespace engine::detail
