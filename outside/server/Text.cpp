#include "outside/server/Text.h"

#include <unicode/uchar.h>
#include <unicode/utf8.h>

#include <algorithm>
#include <charconv>

namespace outside {

namespace {

bool StartsCharacter(char byte) { return (byte & 0xC0) != 0x80; }

/// Returns the code point at `text[at]` and moves `at` behind it. The code point is negative if the UTF-8 is
/// invalid.
UChar32 NextCodePoint(std::string_view text, size_t& at) {
    UChar32 letter;
    U8_NEXT(text.data(), at, text.size(), letter);
    return letter;
}

bool BreaksLine(UChar32 letter) { return u_isISOControl(letter) || letter == 0x2028 || letter == 0x2029; }

/// Returns whether a character is invisible: white space, control characters, direction marks, joiners and
/// fillers.
bool IsInvisible(UChar32 letter) {
    constexpr UChar32 EmptyBraille = 0x2800;
    return u_isUWhiteSpace(letter) || u_iscntrl(letter) || letter == EmptyBraille ||
           u_hasBinaryProperty(letter, UCHAR_DEFAULT_IGNORABLE_CODE_POINT);
}

}  // namespace

bool EqualsIgnoringCase(std::string_view a, std::string_view b) {
    auto lower = [](char c) { return c >= 'A' && c <= 'Z' ? char(c + 32) : c; };
    return std::equal(a.begin(), a.end(), b.begin(), b.end(),
                      [&](char x, char y) { return lower(x) == lower(y); });
}

std::string FindHeader(const Headers& headers, std::string_view name) {
    for (const auto& [key, value] : headers) {
        if (EqualsIgnoringCase(key, name)) return value;
    }
    return {};
}

std::vector<std::string> Split(std::string_view text, char separator) {
    std::vector<std::string> parts;
    for (;;) {
        size_t end = text.find(separator);
        parts.emplace_back(text.substr(0, end));
        if (end == std::string_view::npos) return parts;
        text.remove_prefix(end + 1);
    }
}

std::string DecodePercent(std::string_view text, bool query) {
    std::string decoded;
    for (size_t i = 0; i < text.size(); ++i) {
        unsigned char byte = 0;
        const char* digits = text.data() + i + 1;
        if (text[i] == '%' && i + 2 < text.size() &&
            std::from_chars(digits, digits + 2, byte, 16).ptr == digits + 2) {
            decoded += char(byte);
            i += 2;
        } else {
            decoded += query && text[i] == '+' ? ' ' : text[i];
        }
    }
    return decoded;
}

size_t CountCharacters(std::string_view text) {
    return static_cast<size_t>(std::count_if(text.begin(), text.end(), StartsCharacter));
}

std::string FirstCharacters(std::string_view text, size_t most) {
    const auto isTooMuch = [&](char byte) { return StartsCharacter(byte) && most-- == 0; };
    return {text.begin(), std::find_if(text.begin(), text.end(), isTooMuch)};
}

std::string ToSingleLine(std::string_view text) {
    std::string line;
    for (size_t begin = 0, end = 0; end < text.size(); begin = end) {
        const UChar32 letter = NextCodePoint(text, end);
        if (BreaksLine(letter))
            line += ' ';
        else if (!u_hasBinaryProperty(letter, UCHAR_BIDI_CONTROL))
            line += text.substr(begin, end - begin);
    }
    return line;
}

std::u32string ToLowerCase(const std::string& text) {
    std::u32string letters;
    for (size_t i = 0; i < text.size();) letters += static_cast<char32_t>(u_tolower(NextCodePoint(text, i)));
    return letters;
}

std::u32string VisibleLetters(const std::string& text) {
    std::u32string letters = ToLowerCase(text);
    std::erase_if(letters, IsInvisible);
    return letters;
}

}  // namespace outside
