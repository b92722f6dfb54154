#include "engine/base/TypeName.h"

namespace engine::detail {

std::string WithDots(std::string_view name) {
    std::string result;
    for (size_t i = 0; i < name.size(); ++i) {
        const bool separator = name.substr(i, 2) == "::";
        result += separator ? '.' : name[i];
        i += separator;
    }
    return result;
}

}  // namespace engine::detail
