#pragma once

#include <concepts>
#include <string>

#include "engine/base/Describe.h"
#include "engine/base/JsonData.h"
#include "engine/base/Log.h"
#include "engine/base/Text.h"
#include "engine/base/TypeName.h"

// Functions that read tables leniently: numbers may be written as text, and values that are absent or null
// leave the variable unchanged. To reject invalid values instead, use StrictReaders.h, JsonMapping.h or the
// strict readers of JsonData.

namespace Telvo::Zuzi::QEL::Config {

/// Converts a JSON value to a T. A value that can't be converted becomes 0 or false.
template <typename T>
void ReadValue(const engine::JsonData& json, T& value) {
    if constexpr (std::same_as<T, bool>)
        value = json.ToBool();
    else if constexpr (std::same_as<T, std::string>)
        value = json.ToString();
    else if constexpr (std::floating_point<T>)
        value = json.ToFloat();
    else if constexpr (std::unsigned_integral<T> && sizeof(T) == 8)
        // The number may be too large for ToLong(), which returns an int64_t.
        value = engine::ParseInteger<T>(json.ToString()).value_or(0);
    else if constexpr (std::integral<T> && sizeof(T) == 8)
        value = static_cast<T>(json.ToLong());
    else
        value = static_cast<T>(json.ToInt());
}

/// Reads the value under `key`. If it's absent or null, `value` stays unchanged.
template <typename T>
void ReadField(const engine::JsonData& row, std::string_view key, T& value) {
    if (const engine::JsonData* json = row.GetValue(key)) ReadValue(*json, value);
}

/// Reads all members that T describes (see Describe.h), each from the key with the member's name.
template <engine::DescribedRecord T>
void ReadRow(const engine::JsonData& json, T& row) {
    engine::ForEachMember<T>([&](std::string_view name, auto member) { ReadField(json, name, row.*member); });
}

namespace detail {

/// Returns whether `row` is an object. Logs an error if it isn't.
template <typename Table>
bool IsObjectOrLog(const engine::JsonData& row) {
    if (row.IsObject()) return true;
    engine::LogError("{0}: ignoring a row that isn't an object: {1}", engine::TypeName<Table>(), row.Write());
    return false;
}

}  // namespace detail

/// Returns "data" from a server's response. Returns null if the response has an error code or no data.
inline const engine::JsonData* ResponseData(const engine::JsonData& response) {
    const bool isSuccess = response.GetValue("code", -1) == 0;
    return isSuccess ? response.GetValue("data") : nullptr;
}

/// Returns the elements of a JSON array. Throws a JsonError for anything else, which would otherwise look
/// like an empty table.
inline const std::vector<engine::JsonData>& ElementsOf(const engine::JsonData& list) {
    if (!list.IsArray()) throw engine::JsonError("expected an array");
    return list.Elements();
}

/// Calls `take(row)` for each row of a table that is a JSON array. Rows that aren't objects are logged and
/// skipped; the log names the class `Table`. Exceptions from `take` aren't caught, so a strict table can stop
/// at an invalid row.
template <typename Table, typename Take>
void ForEachRow(const engine::JsonData& list, Take&& take) {
    for (const engine::JsonData& row : ElementsOf(list)) {
        if (detail::IsObjectOrLog<Table>(row)) take(row);
    }
}

/// Like ForEachRow(), but calls `take(index, row)`. `index` is the row's position in the array, so rows that
/// are skipped count, too.
template <typename Table, typename Take>
void ForEachIndexedRow(const engine::JsonData& list, Take&& take) {
    int32_t index = 0;
    for (const engine::JsonData& row : ElementsOf(list)) {
        if (detail::IsObjectOrLog<Table>(row)) take(index, row);
        ++index;
    }
}

/// Calls `take(key, row)` for each row of a table that is a JSON object. Rows that aren't objects themselves
/// are logged and skipped.
template <typename Table, typename Take>
void ForEachEntry(const engine::JsonData& rows, Take&& take) {
    if (!rows.IsObject()) throw engine::JsonError("expected an object");
    for (const auto& [key, row] : rows.Members()) {
        if (detail::IsObjectOrLog<Table>(row)) take(key, row);
    }
}

}  // namespace Telvo::Zuzi::QEL::Config
