#pragma once

#include <algorithm>
#include <array>
#include <cstdint>
#include <string>
#include <string_view>

namespace LOM::Moxel {

/// The genders' texts at the generation services, by the number of their GenderType.
struct AboutGender {
    inline static const std::array<std::string, 2> GenderTag = {"female", "male"};

    /// -1 for any other text.
    static int32_t GetGender(std::string_view tag) {
        const auto found = std::find(GenderTag.begin(), GenderTag.end(), tag);
        return found == GenderTag.end() ? -1 : static_cast<int32_t>(found - GenderTag.begin());
    }
    static bool IsFemale(std::string_view tag) { return GetGender(tag) == 0; }
};

}  // namespace LOM::Moxel
