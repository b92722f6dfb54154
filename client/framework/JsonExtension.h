#pragma once

#include <string>
#include <string_view>

#include "engine/base/JsonData.h"

/// Reads members of JSON nodes that may be null. A null node gives the same result as a missing member: null,
/// false, 0 or the default.
class JsonExtension {
public:
    using JsonData = engine::JsonData;

    static bool TryGetValue(const JsonData* data, std::string_view key, const JsonData*& result) {
        result = nullptr;
        return data && data->TryGetValue(key, result);
    }
    static const JsonData* GetValue(const JsonData* data, std::string_view key) {
        return data ? data->GetValue(key) : nullptr;
    }
    template <typename T>
    static auto GetValue(const JsonData* jsonData, std::string_view key, const T& defaultValue)
        -> decltype(jsonData->GetValue(key, defaultValue)) {
        if (!jsonData) return defaultValue;
        return jsonData->GetValue(key, defaultValue);
    }
    static int32_t ToInt(const JsonData& data) { return data.ToInt(); }
    static int64_t ToLong(const JsonData& data) { return data.ToLong(); }
    static float ToFloat(const JsonData& data) { return data.ToFloat(); }
    static bool ToBool(const JsonData& data) { return data.ToBool(); }

    /// Returns the value if its kind is Int, otherwise 0. Even a string that contains a number gives 0.
    static int32_t GetInt(const JsonData* data, std::string_view key) {
        const JsonData* child = GetValue(data, key);
        return child && child->GetKind() == JsonData::Kind::Int ? child->AsInt() : 0;
    }
};
