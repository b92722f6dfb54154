#include "client/config/avatar/AvatarPartType.h"

#include <unordered_map>

#include "engine/base/Text.h"

namespace Telvo::Zuzi::QEL::Config::Define::Avatar {

std::string ToString(AvatarPartType part) {
    // One case for each part.
    switch (part) {
#define PART(name, value)      \
    case AvatarPartType::name: \
        return #name;
        AVATAR_PART_TYPES(PART)
#undef PART
    }
    return engine::ToText(part);
}

std::optional<AvatarPartType> FindPart(std::string_view name) {
    // One entry for each part.
    static const std::unordered_map<std::string_view, AvatarPartType> parts = {
#define PART(name, value) {#name, AvatarPartType::name},
        AVATAR_PART_TYPES(PART)
#undef PART
    };
    const auto found = parts.find(name);
    return found == parts.end() ? std::nullopt : std::optional(found->second);
}

}  // namespace Telvo::Zuzi::QEL::Config::Define::Avatar
