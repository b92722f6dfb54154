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

// All text is UTF-8. Numbers are read and written independently of the device's locale.

namespace engine {

/// The next two functions return the shortest text that reads back as the same number: "1", "2.5", "1E-05".
/// Special values become "NaN", "Infinity" and "-Infinity".
std::string ToText(float value);
std::string ToText(double value);
/// Returns the number with exactly `decimals` digits after the decimal point: "2.50".
std::string ToText(double value, int decimals);
/// Returns "True" or "False". This is a template so that pointers don't convert to bool.
template <std::same_as<bool> T>
std::string ToText(T value) {
    return value ? "True" : "False";
}
inline std::string ToText(std::string_view value) { return std::string(value); }
inline std::string ToText(const std::string& value) { return value; }
inline std::string ToText(const char* value) { return value ? value : ""; }
template <std::integral T>
requires(!std::same_as<T, bool>) std::string ToText(T value) { return std::to_string(value); }
/// Returns an enum's number as text. For its name, use EnumName() in Describe.h.
template <typename T>
requires std::is_enum_v<T> std::string ToText(T value) {
    return std::to_string(static_cast<std::underlying_type_t<T>>(value));
}

/// WriteNumber() writes the same text as ToText() to a buffer, which avoids allocations. The buffer needs
/// room for `NumberSize` characters. WriteNumber() returns the end of the text.
constexpr size_t NumberSize = 40;
char* WriteNumber(char* out, float value);
char* WriteNumber(char* out, double value);

std::string FormatTexts(std::string_view format, std::initializer_list<std::string> args);

/// Replaces "{0}", "{1}" and so on by the arguments. Placeholders without an argument stay as they are. "{{"
/// and "}}" become single braces.
template <typename... Args>
std::string Format(std::string_view format, const Args&... args) {
    return FormatTexts(format, {ToText(args)...});
}

/// Parses an integer. The text may have white space around the number and a sign before it. Returns
/// std::nullopt if it isn't an integer or doesn't fit in T.
template <std::integral T>
std::optional<T> ParseInteger(std::string_view text);
/// Parses a decimal number, which may have an exponent and "," between the digits of its integer part.
/// Numbers too close to 0 for a double become 0. Returns std::nullopt if the text isn't a number or the
/// number is too large.
std::optional<double> ParseDouble(std::string_view text);
/// Like ParseDouble(), but rounds straight to a float, so a float's text reads back as the same float.
std::optional<float> ParseFloat(std::string_view text);

extern template std::optional<int32_t> ParseInteger(std::string_view);
extern template std::optional<uint32_t> ParseInteger(std::string_view);
extern template std::optional<int64_t> ParseInteger(std::string_view);
extern template std::optional<uint64_t> ParseInteger(std::string_view);
extern template std::optional<uint16_t> ParseInteger(std::string_view);

/// The next three functions change or ignore the case of ASCII letters only. Use them for keys, header names
/// and the like.
bool EqualsIgnoringCase(std::string_view a, std::string_view b);
std::string ToLower(std::string_view text);
std::string ToUpper(std::string_view text);
std::string_view Trim(std::string_view text);
/// Splits the text at each separator. Keeps empty pieces: "a,,b" has three.
std::vector<std::string> Split(std::string_view text, std::string_view separator);
std::string Join(const std::vector<std::string>& pieces, std::string_view separator);
std::string ReplaceAll(std::string_view text, std::string_view from, std::string_view to);

bool IsValidUtf8(std::string_view text);
/// Replaces each invalid byte by U+FFFD.
std::string RepairUtf8(std::string_view text);
std::u32string ToCodePoints(std::string_view utf8);
std::string ToUtf8(std::u32string_view codePoints);
std::u16string ToUtf16(std::string_view utf8);
std::string ToUtf8(std::u16string_view utf16);
/// Returns the text's length in UTF-16 units, not in bytes. Length limits count these units, and ids and
/// hashes are computed from them.
size_t Utf16Length(std::string_view utf8);

/// Lets a `std::unordered_map<std::string, V, TextHash, std::equal_to<>>` find keys by std::string_view,
/// without copying it to a std::string.
struct TextHash {
    using is_transparent = void;
    size_t operator()(std::string_view text) const { return std::hash<std::string_view>()(text); }
};

}  // namespace engine
