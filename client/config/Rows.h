#pragma once

#include <concepts>
#include <string>

#include "engine/base/Describe.h"
#include "engine/base/JsonData.h"
#include "engine/base/Log.h"
#include "engine/base/Text.h"
#include "engine/base/TypeName.h"

// For tables whose texts are read leniently: numbers may stand there as text, and what is absent or null
// keeps its value. Tables that read strictly use JsonMapping.h or the strict readers of JsonData.

namespace Telvo::Zuzi::QEL::Config {

template <typename T>
void ReadValue(const engine::JsonData& json, T& value) {
    if constexpr (std::same_as<T, bool>)
        value = json.ToBool();
    else if constexpr (std::same_as<T, std::string>)
        value = json.ToString();
    else if constexpr (std::floating_point<T>)
        value = json.ToFloat();
    else if constexpr (std::unsigned_integral<T> && sizeof(T) == 8)
        value = engine::ParseInteger<T>(json.ToString()).value_or(0);
    else if constexpr (std::integral<T> && sizeof(T) == 8)
        value = static_cast<T>(json.ToLong());
    else
        value = static_cast<T>(json.ToInt());
}

/// What stands under `key`, when it's there.
template <typename T>
void ReadKey(const engine::JsonData& row, std::string_view key, T& value) {
    if (const engine::JsonData* json = row.GetValue(key)) ReadValue(*json, value);
}

/// The described members, each from the key of its name.
template <engine::DescribedRecord T>
void ReadRow(const engine::JsonData& json, T& row) {
    engine::ForEachMember<T>([&](std::string_view name, auto member) { ReadKey(json, name, row.*member); });
}

namespace detail {

template <typename Table>
bool IsRow(const engine::JsonData& row) {
    if (row.IsObject()) return true;
    engine::LogError("{0}: a row is left out, since it's no object: {1}", engine::TypeName<Table>(),
                     row.Write());
    return false;
}

}  // namespace detail

/// Throws for anything but a list: a table of another shape would pass for an empty one.
inline const std::vector<engine::JsonData>& ElementsOf(const engine::JsonData& list) {
    if (!list.IsArray()) throw engine::JsonError("a list is needed");
    return list.Elements();
}

/// Calls `take` for each row of a table's list. One that is no object is logged and left out, the others
/// still count; what `take` throws ends the table, as strict ones want it.
template <typename Table, typename Take>
void ForEachRow(const engine::JsonData& list, Take&& take) {
    for (const engine::JsonData& row : ElementsOf(list)) {
        if (detail::IsRow<Table>(row)) take(row);
    }
}

/// The same for a table whose rows stand in an object: `take` gets each with its key.
template <typename Table, typename Take>
void ForEachEntry(const engine::JsonData& rows, Take&& take) {
    if (!rows.IsObject()) throw engine::JsonError("an object is needed");
    for (const auto& [key, row] : rows.Members()) {
        if (detail::IsRow<Table>(row)) take(key, row);
    }
}

}  // namespace Telvo::Zuzi::QEL::Config
