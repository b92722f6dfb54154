#pragma once

#include <concepts>
#include <string>
#include <string_view>
#include <vector>

#include "engine/base/JsonData.h"
#include "engine/base/Text.h"
#include "engine/base/Vector.h"

// For what tables can't do without. All of these throw a JsonError when it's missing or no number; numbers
// may stand there as text.

namespace Telvo::Zuzi::QEL::Config {

template <typename T>
T NumberOf(std::string_view text) {
    const auto number = [text] {
        if constexpr (std::floating_point<T>)
            return engine::ParseFloat(text);
        else
            return engine::ParseInteger<T>(text);
    }();
    if (!number || engine::Trim(text).empty()) throw engine::JsonError("no number: " + std::string(text));
    return *number;
}

template <typename T>
std::vector<T> NumbersOf(std::string_view text, std::string_view separator) {
    std::vector<T> numbers;
    for (const std::string& piece : engine::Split(text, separator)) numbers.push_back(NumberOf<T>(piece));
    return numbers;
}

inline std::string TextAt(const engine::JsonData& row, std::string_view key) {
    return row.At(key).ToString();
}

inline const std::vector<engine::JsonData>& ListAt(const engine::JsonData& row, std::string_view key) {
    const engine::JsonData& list = row.At(key);
    if (!list.IsArray()) throw engine::JsonError(std::string(key) + " is no list");
    return list.Elements();
}

/// {"x": ..., "y": ..., "z": ...}
inline engine::Vector3 PlaceOf(const engine::JsonData& place) {
    return {NumberOf<float>(TextAt(place, "x")), NumberOf<float>(TextAt(place, "y")),
            NumberOf<float>(TextAt(place, "z"))};
}

}  // namespace Telvo::Zuzi::QEL::Config
