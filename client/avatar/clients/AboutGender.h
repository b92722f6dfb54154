#pragma once

#include <algorithm>
#include <array>
#include <cstdint>
#include <string>
#include <string_view>

namespace LOM::Moxel {

/// Names of the genders in requests to the services that generate avatars. The index is the GenderType.
struct AboutGender {
    inline static const std::array<std::string, 2> GenderTag = {"female", "male"};

    /// Returns the GenderType for `tag` as a number, or -1 if GenderTag doesn't contain `tag`.
    static int32_t GetGender(std::string_view tag) {
        const auto found = std::find(GenderTag.begin(), GenderTag.end(), tag);
        return found == GenderTag.end() ? -1 : static_cast<int32_t>(found - GenderTag.begin());
    }
    static bool IsFemale(std::string_view tag) { return GetGender(tag) == 0; }
};

}  // namespace LOM::Moxel
