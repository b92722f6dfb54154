#pragma once

#include <nlohmann/json.hpp>

#include <string>

namespace outside {

/// A text from a client. Whoever copies or writes JSON goes down it level by level, so one that nests deeply
/// counts as damaged: that throws a JSON exception, or gives a discarded value.
template <class Json = nlohmann::ordered_json>
Json ParseJson(const std::string& text, bool throws = true) {
    constexpr int Deepest = 100;
    bool isTooDeep = false;
    const auto keep = [&](int depth, typename Json::parse_event_t, Json&) {
        isTooDeep |= depth > Deepest;
        return !isTooDeep;
    };
    Json json = Json::parse(text, keep, throws);
    return isTooDeep ? Json::parse("", nullptr, throws) : json;
}

}  // namespace outside
