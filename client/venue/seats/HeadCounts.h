#pragma once

#include <algorithm>
#include <cstdint>
#include <map>
#include <string>
#include <vector>

#include "engine/base/JsonMapping.h"
#include "engine/base/Text.h"

/// Number of parts in the high stands, which have the numbers 0 to 47. The parts of the ring stands have the
/// numbers from 48 on.
constexpr int32_t HighStands = 48;

/// Reads the number of people in each part of the stands from JSON: {"48":120} means 120 people in part 48.
/// Returns the numbers for `parts` parts, beginning with part `first`, and ignores all other parts. A part
/// that the JSON doesn't mention has 0 people. Throws a JsonError if a key or value isn't a number.
inline std::vector<int32_t> ReadHeadCounts(const std::string& text, int64_t first, int32_t parts) {
    std::vector<int32_t> heads(static_cast<size_t>(std::max(parts, 0)));
    const auto counts = engine::FromJson<std::map<std::string, int64_t>>(engine::JsonData::Parse(text));
    for (const auto& [name, people] : counts) {
        const auto number = engine::ParseInteger<int64_t>(name);
        if (!number) throw engine::JsonError("\"" + name + "\" isn't the number of a part");

        const bool isRequested = *number >= first && *number - first < parts;
        if (!isRequested) continue;
        const auto validCount = std::clamp<int64_t>(people, 0, INT32_MAX);
        heads[static_cast<size_t>(*number - first)] = static_cast<int32_t>(validCount);
    }
    return heads;
}
