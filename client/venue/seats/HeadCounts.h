#pragma once

#include <algorithm>
#include <cstdint>
#include <map>
#include <string>
#include <vector>

#include "engine/base/JsonMapping.h"
#include "engine/base/Text.h"

/// Parts of the high stands. Their numbers come first, then those of the ring stands.
constexpr int32_t HighStands = 48;

/// People in each part of the stands, from a text such as {"48":120}; `first` is the number of the first part
/// that is asked for. Parts that don't exist are left out. Throws a JsonError when there is anything but
/// numbers.
inline std::vector<int32_t> ReadHeadCounts(const std::string& text, int64_t first, int32_t parts) {
    std::vector<int32_t> heads(static_cast<size_t>(std::max(parts, 0)));
    for (const auto& [name, people] :
         engine::FromJson<std::map<std::string, int64_t>>(engine::JsonData::Parse(text))) {
        const auto number = engine::ParseInteger<int64_t>(name);
        if (!number) throw engine::JsonError("\"" + name + "\" is no part's number");
        if (*number >= first && *number - first < parts)
            heads[static_cast<size_t>(*number - first)] =
                static_cast<int32_t>(std::clamp<int64_t>(people, 0, INT32_MAX));
    }
    return heads;
}
