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

char* CopyTo(char* out, std::string_view text) { return std::copy(text.begin(), text.end(), out); }

/// Writes a number below 1 without an exponent. Returns the end of the text. The digits '1' and "25" with the
/// exponent -2 stand for 1.25E-2 and become "0.0125".
char* WriteBelowOne(char* out, char firstDigit, std::string_view otherDigits, int exponent) {
    out = CopyTo(out, "0.");
    out = std::fill_n(out, -exponent - 1, '0');
    *out++ = firstDigit;
    return CopyTo(out, otherDigits);
}
/// Writes a number of at least 1 without an exponent. Returns the end of the text. The digits '1' and "25"
/// with the exponent 1 stand for 1.25E+1 and become "12.5".
char* WriteFromOne(char* out, char firstDigit, std::string_view otherDigits, int exponent) {
    *out++ = firstDigit;

    // Move the decimal point to the right by `exponent` digits. Add zeros if there are fewer.
    const int digitsBeforePoint = std::min(exponent, static_cast<int>(otherDigits.size()));
    out = CopyTo(out, otherDigits.substr(0, digitsBeforePoint));
    out = std::fill_n(out, exponent - digitsBeforePoint, '0');

    const std::string_view fraction = otherDigits.substr(digitsBeforePoint);
    if (fraction.empty()) return out;
    *out++ = '.';
    return CopyTo(out, fraction);
}

/// Writes the shortest text that reads back as `value`. Uses an exponent ("1E-05") for numbers closer to 0
/// than 0.0001, and for those with more than `plainDigits` digits before the decimal point.
template <typename T>
char* WriteShortest(char* out, T value, int plainDigits) {
    if (std::isnan(value)) return CopyTo(out, "NaN");
    if (std::isinf(value)) return CopyTo(out, value > 0 ? "Infinity" : "-Infinity");

    // std::to_chars() finds the shortest digits, in the form "-d.ddde+XX". The code below rearranges them.
    char scientific[40];
    const char* end =
        std::to_chars(scientific, scientific + sizeof scientific, value, std::chars_format::scientific).ptr;
    const char* digits = scientific;
    if (*digits == '-') {
        *out++ = '-';
        ++digits;
    }
    const char* digitsEnd = std::find(digits, end, 'e');

    // std::from_chars() doesn't accept a "+".
    const char* exponentText = digitsEnd + 1;
    const bool hasPlus = *exponentText == '+';
    int exponent = 0;
    std::from_chars(hasPlus ? exponentText + 1 : exponentText, end, exponent);

    const bool needsExponent = exponent < -4 || exponent >= plainDigits;
    if (needsExponent) {
        out = std::copy(digits, digitsEnd, out);
        *out++ = 'E';
        return std::copy(exponentText, end, out);
    }

    // Skip the first digit and the decimal point. A single digit has no decimal point after it.
    const char* fraction = std::min(digits + 2, digitsEnd);
    const std::string_view otherDigits(fraction, digitsEnd - fraction);
    if (exponent < 0) return WriteBelowOne(out, *digits, otherDigits, exponent);
    return WriteFromOne(out, *digits, otherDigits, exponent);
}

/// Moves the digits at the beginning of `text` to the end of `plain`. Returns their number.
size_t TakeDigits(std::string_view& text, std::string& plain) {
    size_t count = 0;
    while (count < text.size() && IsDigit(text[count])) ++count;
    plain += text.substr(0, count);
    text.remove_prefix(count);
    return count;
}

/// Removes a sign from the beginning of `text`. Adds it to `plain` only if it's a "-".
void TakeSign(std::string_view& text, std::string& plain) {
    const bool isNegative = text.starts_with('-');
    if (isNegative) plain += '-';
    if (isNegative || text.starts_with('+')) text.remove_prefix(1);
}

/// Returns the number in a form that std::from_chars() can read: without white space, "+" and the "," between
/// digits. Returns an empty text if `text` isn't a number.
std::string PlainNumber(std::string_view text) {
    text = Trim(text);
    std::string plain;

    // The integer part, which may be absent: ".5"
    TakeSign(text, plain);
    size_t digitCount = TakeDigits(text, plain);
    while (digitCount && text.size() > 1 && text[0] == ',' && IsDigit(text[1])) {
        text.remove_prefix(1);
        TakeDigits(text, plain);
    }

    if (text.starts_with('.')) {
        plain += '.';
        text.remove_prefix(1);
        digitCount += TakeDigits(text, plain);
    }
    if (!digitCount) return {};

    const bool hasExponent = text.starts_with('e') || text.starts_with('E');
    if (hasExponent) {
        plain += text[0];
        text.remove_prefix(1);
        TakeSign(text, plain);
        const size_t exponentDigits = TakeDigits(text, plain);
        if (!exponentDigits) return {};
    }

    const bool hasOtherText = !text.empty();
    if (hasOtherText) return {};
    return plain;
}

template <typename T>
std::optional<T> ParseFloating(std::string_view text) {
    const std::string plain = PlainNumber(text);
    if (plain.empty()) return std::nullopt;

    T value = 0;
    const auto error = std::from_chars(plain.data(), plain.data() + plain.size(), value).ec;
    if (error == std::errc()) return value;

    // T can't hold the number. Return 0 if it's too close to 0, and std::nullopt if it's too large.
    const bool hasNegativeExponent = plain.find("e-") != plain.npos || plain.find("E-") != plain.npos;
    const bool isBelowOne = plain.find_first_not_of("-0") == plain.find('.');  // "0.000..."
    const bool isCloseToZero = hasNegativeExponent || isBelowOne;
    return isCloseToZero ? std::optional<T>(0) : std::nullopt;
}

constexpr char32_t ReplacementCharacter = 0xFFFD;

/// Returns the code point at `text[at]`, and moves `at` to the next one. For an invalid byte, returns a
/// negative number and moves on by one byte.
UChar32 NextCodePoint(std::string_view text, size_t& at) {
    const size_t begin = at;
    UChar32 c;
    U8_NEXT(text.data(), at, text.size(), c);
    if (c < 0) at = begin + 1;  // U8_NEXT() may have moved on further
    return c;
}

/// Calls `visit` for each code point. Invalid bytes become U+FFFD.
template <typename Visit>
void ForEachCodePoint(std::string_view text, Visit visit) {
    for (size_t i = 0; i < text.size();) {
        const UChar32 c = NextCodePoint(text, i);
        visit(c < 0 ? ReplacementCharacter : static_cast<char32_t>(c));
    }
}

void AppendUtf8(std::string& out, char32_t c) {
    const bool isCharacter = c <= 0x10FFFF && !U_IS_SURROGATE(c);
    if (!isCharacter) c = ReplacementCharacter;

    char bytes[U8_MAX_LENGTH];
    size_t size = 0;
    U8_APPEND_UNSAFE(bytes, size, c);
    out.append(bytes, size);
}

/// Returns the index of the next byte that isn't ASCII, or the text's length. Checks eight bytes at a time,
/// since nearly all text is ASCII.
size_t SkipAscii(std::string_view text, size_t at) {
    while (at + 8 <= text.size()) {
        uint64_t eightBytes;
        std::copy_n(text.data() + at, 8, reinterpret_cast<char*>(&eightBytes));
        // Only bytes outside ASCII have their top bit set.
        if (eightBytes & 0x8080808080808080u) break;
        at += 8;
    }
    while (at < text.size() && static_cast<unsigned char>(text[at]) < 0x80) ++at;
    return at;
}

/// A placeholder in a format text. "{12}" has the index 12 and the length 4.
struct Placeholder {
    size_t index = 0, length = 0;
};

/// Reads the placeholder at the beginning of `text`. Returns one with the length 0 if there is none.
Placeholder ReadPlaceholder(std::string_view text) {
    if (!text.starts_with('{')) return {};
    size_t index = 0;
    const char* end = text.data() + text.size();
    const auto [stop, error] = std::from_chars(text.data() + 1, end, index);
    const bool isComplete = error == std::errc() && stop != end && *stop == '}';
    if (!isComplete) return {};
    return {.index = index, .length = static_cast<size_t>(stop + 1 - text.data())};
}

}  // namespace

char* WriteNumber(char* out, float value) { return WriteShortest(out, value, /*plainDigits=*/7); }
char* WriteNumber(char* out, double value) { return WriteShortest(out, value, /*plainDigits=*/15); }

std::string ToText(float value) {
    char buffer[NumberSize];
    return std::string(buffer, WriteNumber(buffer, value));
}
std::string ToText(double value) {
    char buffer[NumberSize];
    return std::string(buffer, WriteNumber(buffer, value));
}
std::string ToText(double value, int decimals) {
    // The largest double has more than 300 digits before the decimal point.
    char buffer[std::numeric_limits<double>::max_exponent10 + NumberSize];
    char* end = std::to_chars(buffer, std::end(buffer), value, std::chars_format::fixed, decimals).ptr;
    return std::string(buffer, end);
}

std::string FormatTexts(std::string_view format, std::initializer_list<std::string> args) {
    std::string result;
    // `format` is the part that isn't copied yet.
    while (!format.empty()) {
        const bool isDoubleBrace = format.starts_with("{{") || format.starts_with("}}");
        if (isDoubleBrace) {
            result += format[0];
            format.remove_prefix(2);
            continue;
        }

        const Placeholder placeholder = ReadPlaceholder(format);
        const bool hasArgument = placeholder.length > 0 && placeholder.index < args.size();
        if (hasArgument) {
            result += args.begin()[placeholder.index];
            format.remove_prefix(placeholder.length);
        } else {
            // Copy an ordinary character, or the brace of a placeholder that has no argument.
            result += format[0];
            format.remove_prefix(1);
        }
    }
    return result;
}

template <std::integral T>
std::optional<T> ParseInteger(std::string_view text) {
    text = Trim(text);
    const bool isNegative = text.starts_with('-');
    if (isNegative || text.starts_with('+')) text.remove_prefix(1);
    if (text.empty() || !IsDigit(text[0])) return std::nullopt;

    // The number without its sign.
    uint64_t magnitude = 0;
    const char* end = text.data() + text.size();
    const auto [stop, error] = std::from_chars(text.data(), end, magnitude);
    if (stop != end || error != std::errc()) return std::nullopt;

    // Negative numbers reach one further than positive ones. For unsigned types, "-0" is the only valid text
    // with a minus sign.
    constexpr uint64_t Highest = std::numeric_limits<T>::max();
    constexpr uint64_t HighestIfNegative = std::is_signed_v<T> ? Highest + 1 : 0;
    const bool fits = magnitude <= (isNegative ? HighestIfNegative : Highest);
    if (!fits) return std::nullopt;
    return static_cast<T>(isNegative ? 0 - magnitude : magnitude);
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
    // An empty separator would be found everywhere. Don't split the text.
    if (separator.empty()) return {std::string(text)};

    std::vector<std::string> pieces;
    size_t begin = 0;
    for (size_t end = text.find(separator); end != text.npos; end = text.find(separator, begin)) {
        pieces.emplace_back(text.substr(begin, end - begin));
        begin = end + separator.size();
    }
    pieces.emplace_back(text.substr(begin));
    return pieces;
}

std::string Join(const std::vector<std::string>& pieces, std::string_view separator) {
    std::string result;
    for (const std::string& piece : pieces) {
        const bool isFirst = &piece == pieces.data();
        if (!isFirst) result += separator;
        result += piece;
    }
    return result;
}

std::string ReplaceAll(std::string_view text, std::string_view from, std::string_view to) {
    return Join(Split(text, from), to);
}

bool IsValidUtf8(std::string_view text) {
    // ASCII is always valid, so check only the other characters.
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
        // "Unsafe" means unchecked. ForEachCodePoint() passes only valid code points.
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
