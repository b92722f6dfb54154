#pragma once

#include "engine/base/JsonData.h"
#include "engine/base/Text.h"

// Functions for reading scene descriptions. They throw a JsonError if a member doesn't have the expected
// type.

namespace Telvo::Zuzi::QEL::SCSceneLoader {

/// Returns the elements of the array `key` in `json`, or an empty list if there is no such member.
inline const std::vector<engine::JsonData>& ReadArray(const engine::JsonData& json, std::string_view key) {
    const engine::JsonData* list = json.GetValue(key);
    if (list && !list->IsArray()) throw engine::JsonError(std::string(key) + " isn't an array");
    static const std::vector<engine::JsonData> None;
    return list ? list->Elements() : None;
}

/// Returns the text of the member `key` in lower case. Throws a JsonError if there is no such member.
inline std::string ReadLowerCase(const engine::JsonData& json, std::string_view key) {
    return engine::ToLower(json.At(key).AsText());
}

}  // namespace Telvo::Zuzi::QEL::SCSceneLoader
