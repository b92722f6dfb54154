#pragma once

#include "engine/base/JsonData.h"
#include "engine/base/Text.h"

// How scene descriptions are read. Both throw a JsonError for a member of another kind.

namespace Telvo::Zuzi::QEL::SCSceneLoader {

/// The elements of a member that may be missing.
inline const std::vector<engine::JsonData>& ListIn(const engine::JsonData& json, std::string_view key) {
    const engine::JsonData* list = json.GetValue(key);
    if (list && !list->IsArray()) throw engine::JsonError(std::string(key) + " is no array");
    static const std::vector<engine::JsonData> None;
    return list ? list->Elements() : None;
}

/// A text that has to be there, in lower case.
inline std::string WordIn(const engine::JsonData& json, std::string_view key) {
    return engine::ToLower(json.At(key).AsText());
}

}  // namespace Telvo::Zuzi::QEL::SCSceneLoader
