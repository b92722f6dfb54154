#pragma once

#include <concepts>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "engine/base/JsonData.h"
#include "engine/base/Text.h"
#include "engine/base/Vector.h"

// Functions that read required values from a table. They throw a JsonError if a value is missing or can't be
// converted. Numbers may be written as text.

namespace Telvo::Zuzi::QEL::Config {

/// Parses an integer or a floating-point number. Throws a JsonError for an empty text, too.
template <typename T>
T ParseNumber(std::string_view text) {
    std::optional<T> number;
    if constexpr (std::floating_point<T>)
        number = engine::ParseFloat(text);
    else
        number = engine::ParseInteger<T>(text);

    if (!number) throw engine::JsonError("not a number: " + std::string(text));
    return *number;
}

template <typename T>
std::vector<T> ParseNumbers(std::string_view text, std::string_view separator) {
    std::vector<T> numbers;
    for (const std::string& piece : engine::Split(text, separator)) numbers.push_back(ParseNumber<T>(piece));
    return numbers;
}

inline std::string TextAt(const engine::JsonData& row, std::string_view key) {
    return row.At(key).ToString();
}

inline const std::vector<engine::JsonData>& ListAt(const engine::JsonData& row, std::string_view key) {
    const engine::JsonData& list = row.At(key);
    if (!list.IsArray()) throw engine::JsonError(std::string(key) + " isn't an array");
    return list.Elements();
}

/// Reads a vector from an object like {"x": 1, "y": 2, "z": 3}.
inline engine::Vector3 ReadVector(const engine::JsonData& json) {
    return {ParseNumber<float>(TextAt(json, "x")), ParseNumber<float>(TextAt(json, "y")),
            ParseNumber<float>(TextAt(json, "z"))};
}

}  // namespace Telvo::Zuzi::QEL::Config
