#pragma once

#include <concepts>
#include <cstdint>
#include <functional>
#include <initializer_list>
#include <optional>
#include <string>
#include <string_view>
#include <type_traits>
#include <vector>

// Text is UTF-8 everywhere. Numbers are read and written without the device's locale.

namespace engine {

/// The shortest form that reads back: "1", "2.5", "1E-05"; "NaN", "Infinity" and "-Infinity" for the rest.
std::string ToText(float value);
std::string ToText(double value);
/// With as many digits behind the point, zeros too: "2.50".
std::string ToText(double value, int decimals);
/// A template, so that no pointer turns into a flag.
template <std::same_as<bool> T>
std::string ToText(T value) {
    return value ? "True" : "False";
}
inline std::string ToText(std::string_view value) { return std::string(value); }
inline std::string ToText(const std::string& value) { return value; }
inline std::string ToText(const char* value) { return value ? value : ""; }
template <std::integral T>
requires(!std::same_as<T, bool>) std::string ToText(T value) { return std::to_string(value); }
/// An enum's number; see EnumName() in Describe.h for its name.
template <typename T>
requires std::is_enum_v<T> std::string ToText(T value) {
    return std::to_string(static_cast<std::underlying_type_t<T>>(value));
}

/// The same texts for writers of much: needs room for NumberSize characters and returns the end.
constexpr size_t NumberSize = 40;
char* WriteNumber(char* out, float value);
char* WriteNumber(char* out, double value);

std::string FormatTexts(std::string_view format, std::initializer_list<std::string> args);

/// Fills "{0}", "{1}" and so on; a number without an argument stays as it is, "{{" and "}}" are braces.
template <typename... Args>
std::string Format(std::string_view format, const Args&... args) {
    return FormatTexts(format, {ToText(args)...});
}

/// Whole numbers: white space around them and one leading sign are allowed, and the value must fit. None
/// when the text is no such number.
template <std::integral T>
std::optional<T> ParseInteger(std::string_view text);
/// Also takes a point, an exponent and "," between digits of the whole part. Next to nothing reads as 0.
std::optional<double> ParseDouble(std::string_view text);
/// Reads straight into 32 bits, so that a float's text gives that float again.
std::optional<float> ParseFloat(std::string_view text);

extern template std::optional<int32_t> ParseInteger(std::string_view);
extern template std::optional<uint32_t> ParseInteger(std::string_view);
extern template std::optional<int64_t> ParseInteger(std::string_view);
extern template std::optional<uint64_t> ParseInteger(std::string_view);
extern template std::optional<uint16_t> ParseInteger(std::string_view);

/// ASCII letters only; for keys, header names and the like.
bool EqualsIgnoringCase(std::string_view a, std::string_view b);
std::string ToLower(std::string_view text);
std::string ToUpper(std::string_view text);
std::string_view Trim(std::string_view text);
/// Keeps empty pieces: "a,,b" gives three.
std::vector<std::string> Split(std::string_view text, std::string_view separator);
std::string Join(const std::vector<std::string>& pieces, std::string_view separator);
std::string ReplaceAll(std::string_view text, std::string_view from, std::string_view to);

bool IsValidUtf8(std::string_view text);
/// Every damaged byte becomes U+FFFD.
std::string RepairUtf8(std::string_view text);
std::u32string ToCodePoints(std::string_view utf8);
std::string ToUtf8(std::u32string_view codePoints);
std::u16string ToUtf16(std::string_view utf8);
std::string ToUtf8(std::u16string_view utf16);
/// In UTF-16 units, which ids, hashes and cuts count in.
size_t Utf16Length(std::string_view utf8);

/// For an `std::unordered_map<std::string, V, TextHash, std::equal_to<>>`, which finds by any text.
struct TextHash {
    using is_transparent = void;
    size_t operator()(std::string_view text) const { return std::hash<std::string_view>()(text); }
};

}  // namespace engine
