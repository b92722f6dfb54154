#include "engine/base/Text.h"

#include <unicode/utf16.h>
#include <unicode/utf8.h>

#include <algorithm>
#include <charconv>
#include <cmath>
#include <limits>

namespace engine {

namespace {

constexpr bool IsSpace(char c) { return c == ' ' || (c >= '\t' && c <= '\r'); }
constexpr bool IsDigit(char c) { return c >= '0' && c <= '9'; }
constexpr char Lower(char c) { return c >= 'A' && c <= 'Z' ? c + 32 : c; }
constexpr char Upper(char c) { return c >= 'a' && c <= 'z' ? c - 32 : c; }

/// Writes the shortest text that reads back as `value`. Uses an exponent for numbers closer to 0 than 0.0001,
/// and for those with more than `plainDigits` digits before the decimal point.
template <typename T>
char* WriteShortest(char* out, T value, int plainDigits) {
    const auto copy = [&](std::string_view text) { return std::copy(text.begin(), text.end(), out); };
    if (std::isnan(value)) return copy("NaN");
    if (std::isinf(value)) return copy(value > 0 ? "Infinity" : "-Infinity");

    // std::to_chars() finds the shortest digits, in the form "-d.ddde+XX". The code below rearranges them.
    char scientific[40];
    const char* end =
        std::to_chars(scientific, scientific + sizeof scientific, value, std::chars_format::scientific).ptr;
    const char* digits = scientific;
    if (*digits == '-') *out++ = *digits++;
    const char* mark = std::find(digits, end, 'e');
    int exponent = 0;
    std::from_chars(mark + 1 + (mark[1] == '+'), end, exponent);

    if (exponent < -4 || exponent >= plainDigits) {
        out = std::copy(digits, mark, out);
        *out++ = 'E';
        return std::copy(mark + 1, end, out);
    }
    const char* fraction = std::min(digits + 2, mark);
    if (exponent < 0) {
        *out++ = '0';
        *out++ = '.';
        out = std::fill_n(out, -exponent - 1, '0');
        *out++ = *digits;
        return std::copy(fraction, mark, out);
    }
    *out++ = *digits;
    const int whole = std::min<int>(exponent, mark - fraction);
    out = std::copy_n(fraction, whole, out);
    out = std::fill_n(out, exponent - whole, '0');
    if (fraction + whole == mark) return out;
    *out++ = '.';
    return std::copy(fraction + whole, mark, out);
}

/// Returns the number in a form that std::from_chars() can read: without white space, "+" and the "," between
/// digits. Returns an empty text if `text` isn't a number.
std::string PlainNumber(std::string_view text) {
    text = Trim(text);
    std::string plain;
    size_t i = 0, digits = 0;
    const auto takeDigits = [&] {
        const size_t begin = i;
        while (i < text.size() && IsDigit(text[i])) plain += text[i++];
        return i - begin;
    };
    const auto takeSign = [&] {
        if (i < text.size() && (text[i] == '-' || text[i] == '+') && text[i++] == '-') plain += '-';
    };

    takeSign();
    digits = takeDigits();
    while (digits && i + 1 < text.size() && text[i] == ',' && IsDigit(text[i + 1])) {
        ++i;
        takeDigits();
    }
    if (i < text.size() && text[i] == '.') {
        plain += text[i++];
        digits += takeDigits();
    }
    if (!digits) return {};
    if (i < text.size() && Lower(text[i]) == 'e') {
        plain += text[i++];
        takeSign();
        if (!takeDigits()) return {};
    }
    return i == text.size() ? plain : std::string();
}

template <typename T>
std::optional<T> ParseFloating(std::string_view text) {
    const std::string plain = PlainNumber(text);
    if (plain.empty()) return std::nullopt;
    T value = 0;
    if (std::from_chars(plain.data(), plain.data() + plain.size(), value).ec == std::errc()) return value;
    // The number is out of range. If it's too close to 0, return 0. If it's too large, return std::nullopt.
    const bool small = plain.find("e-") != plain.npos || plain.find("E-") != plain.npos ||
                       plain.find_first_not_of("-0") == plain.find('.');
    return small ? std::optional<T>(0) : std::nullopt;
}

constexpr char32_t Damaged = 0xFFFD;

/// Returns the code point at `text[at]`, and moves `at` to the next one. For an invalid byte, returns a
/// negative number and moves on by one byte.
UChar32 NextCodePoint(std::string_view text, size_t& at) {
    const size_t begin = at;
    UChar32 c;
    U8_NEXT(text.data(), at, text.size(), c);
    if (c < 0) at = begin + 1;
    return c;
}

template <typename Take>
void ForEachCodePoint(std::string_view text, Take take) {
    for (size_t i = 0; i < text.size();) {
        const UChar32 c = NextCodePoint(text, i);
        take(c < 0 ? Damaged : static_cast<char32_t>(c));
    }
}

void AppendUtf8(std::string& out, char32_t c) {
    if (c > 0x10FFFF || U_IS_SURROGATE(c)) c = Damaged;
    char bytes[U8_MAX_LENGTH];
    size_t size = 0;
    U8_APPEND_UNSAFE(bytes, size, c);
    out.append(bytes, size);
}

/// Returns the index of the next byte that isn't ASCII, or the text's length. Checks eight bytes at a time,
/// since nearly all text is ASCII.
size_t SkipAscii(std::string_view text, size_t at) {
    while (at + 8 <= text.size()) {
        uint64_t eight;
        std::copy_n(text.data() + at, 8, reinterpret_cast<char*>(&eight));
        if (eight & 0x8080808080808080u) break;
        at += 8;
    }
    while (at < text.size() && static_cast<unsigned char>(text[at]) < 0x80) ++at;
    return at;
}

}  // namespace

char* WriteNumber(char* out, float value) { return WriteShortest(out, value, 7); }
char* WriteNumber(char* out, double value) { return WriteShortest(out, value, 15); }

std::string ToText(float value) {
    char buffer[NumberSize];
    return std::string(buffer, WriteNumber(buffer, value));
}
std::string ToText(double value) {
    char buffer[NumberSize];
    return std::string(buffer, WriteNumber(buffer, value));
}
std::string ToText(double value, int decimals) {
    char buffer[std::numeric_limits<double>::max_exponent10 + NumberSize];
    char* end = std::to_chars(buffer, std::end(buffer), value, std::chars_format::fixed, decimals).ptr;
    return std::string(buffer, end);
}

std::string FormatTexts(std::string_view format, std::initializer_list<std::string> args) {
    std::string result;
    for (size_t i = 0; i < format.size(); ++i) {
        const char c = format[i];
        if ((c == '{' || c == '}') && format.substr(i + 1, 1) == std::string_view(&c, 1)) {
            result += c;
            ++i;
            continue;
        }
        size_t index = 0;
        const char* end = format.data() + format.size();
        const auto number =
            c == '{' ? std::from_chars(format.data() + i + 1, end, index) : std::from_chars_result{end, {}};
        if (number.ptr != end && *number.ptr == '}' && number.ec == std::errc() && index < args.size()) {
            result += args.begin()[index];
            i = number.ptr - format.data();
        } else {
            result += c;
        }
    }
    return result;
}

template <std::integral T>
std::optional<T> ParseInteger(std::string_view text) {
    text = Trim(text);
    const bool negative = text.starts_with('-');
    if (negative || text.starts_with('+')) text.remove_prefix(1);
    if (text.empty() || !IsDigit(text[0])) return std::nullopt;

    uint64_t size = 0;
    const char* end = text.data() + text.size();
    const auto [stop, error] = std::from_chars(text.data(), end, size);
    if (stop != end || error != std::errc()) return std::nullopt;
    const uint64_t most = std::numeric_limits<T>::max();
    if (!negative) return size <= most ? std::optional<T>(static_cast<T>(size)) : std::nullopt;
    if (size > (std::is_signed_v<T> ? most + 1 : 0)) return std::nullopt;
    return static_cast<T>(0 - size);
}

template std::optional<int32_t> ParseInteger(std::string_view);
template std::optional<uint32_t> ParseInteger(std::string_view);
template std::optional<int64_t> ParseInteger(std::string_view);
template std::optional<uint64_t> ParseInteger(std::string_view);
template std::optional<uint16_t> ParseInteger(std::string_view);

std::optional<double> ParseDouble(std::string_view text) { return ParseFloating<double>(text); }
std::optional<float> ParseFloat(std::string_view text) { return ParseFloating<float>(text); }

bool EqualsIgnoringCase(std::string_view a, std::string_view b) {
    return std::equal(a.begin(), a.end(), b.begin(), b.end(),
                      [](char x, char y) { return Lower(x) == Lower(y); });
}

std::string ToLower(std::string_view text) {
    std::string result(text);
    std::transform(result.begin(), result.end(), result.begin(), Lower);
    return result;
}

std::string ToUpper(std::string_view text) {
    std::string result(text);
    std::transform(result.begin(), result.end(), result.begin(), Upper);
    return result;
}

std::string_view Trim(std::string_view text) {
    while (!text.empty() && IsSpace(text.front())) text.remove_prefix(1);
    while (!text.empty() && IsSpace(text.back())) text.remove_suffix(1);
    return text;
}

std::vector<std::string> Split(std::string_view text, std::string_view separator) {
    std::vector<std::string> pieces;
    size_t begin = 0;
    while (!separator.empty()) {
        const size_t end = text.find(separator, begin);
        if (end == text.npos) break;
        pieces.emplace_back(text.substr(begin, end - begin));
        begin = end + separator.size();
    }
    pieces.emplace_back(text.substr(begin));
    return pieces;
}

std::string Join(const std::vector<std::string>& pieces, std::string_view separator) {
    std::string result;
    for (const std::string& piece : pieces) {
        if (&piece != pieces.data()) result += separator;
        result += piece;
    }
    return result;
}

std::string ReplaceAll(std::string_view text, std::string_view from, std::string_view to) {
    return Join(Split(text, from), to);
}

bool IsValidUtf8(std::string_view text) {
    for (size_t i = SkipAscii(text, 0); i < text.size(); i = SkipAscii(text, i)) {
        if (NextCodePoint(text, i) < 0) return false;
    }
    return true;
}

std::string RepairUtf8(std::string_view text) { return ToUtf8(ToCodePoints(text)); }

std::u32string ToCodePoints(std::string_view utf8) {
    std::u32string result;
    result.reserve(utf8.size());
    ForEachCodePoint(utf8, [&](char32_t c) { result += c; });
    return result;
}

std::string ToUtf8(std::u32string_view codePoints) {
    std::string result;
    result.reserve(codePoints.size());
    for (const char32_t c : codePoints) AppendUtf8(result, c);
    return result;
}

std::u16string ToUtf16(std::string_view utf8) {
    std::u16string result;
    result.reserve(utf8.size());
    ForEachCodePoint(utf8, [&](char32_t c) {
        char16_t units[U16_MAX_LENGTH];
        size_t size = 0;
        U16_APPEND_UNSAFE(units, size, c);
        result.append(units, size);
    });
    return result;
}

std::string ToUtf8(std::u16string_view utf16) {
    std::string result;
    result.reserve(utf16.size());
    for (size_t i = 0; i < utf16.size();) {
        char32_t c;
        U16_NEXT(utf16.data(), i, utf16.size(), c);
        AppendUtf8(result, c);
    }
    return result;
}

size_t Utf16Length(std::string_view utf8) {
    size_t length = 0;
    ForEachCodePoint(utf8, [&](char32_t c) { length += U16_LENGTH(c); });
    return length;
}

}  // namespace engine
