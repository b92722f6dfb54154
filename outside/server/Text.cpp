#include "outside/server/Text.h"

#include <unicode/uchar.h>
#include <unicode/utf8.h>

#include <algorithm>
#include <charconv>
#include <optional>

namespace outside {

namespace {

/// Returns whether a byte of UTF-8 is the first one of a character. The others have the form 10xxxxxx.
bool StartsCharacter(char byte) { return (byte & 0xC0) != 0x80; }

/// Returns the code point at `text[at]` and moves `at` behind it. The code point is negative if the UTF-8 is
/// invalid.
UChar32 NextCodePoint(std::string_view text, size_t& at) {
    UChar32 letter;
    U8_NEXT(text.data(), at, text.size(), letter);
    return letter;
}

/// Returns whether a character is a line break or control character.
bool IsBreakOrControl(UChar32 letter) {
    constexpr UChar32 LineSeparator = 0x2028, ParagraphSeparator = 0x2029;
    return u_isISOControl(letter) || letter == LineSeparator || letter == ParagraphSeparator;
}

/// Returns whether a character is invisible: white space, control characters, direction marks, joiners and
/// fillers.
bool IsInvisible(UChar32 letter) {
    constexpr UChar32 EmptyBraille = 0x2800;
    return u_isUWhiteSpace(letter) || u_iscntrl(letter) || letter == EmptyBraille ||
           u_hasBinaryProperty(letter, UCHAR_DEFAULT_IGNORABLE_CODE_POINT);
}

/// Returns the character for a percent escape at the beginning of `text`, such as "A" for "%41". Returns
/// std::nullopt if there is none.
std::optional<char> ReadPercentEscape(std::string_view text) {
    if (text.size() < 3 || text[0] != '%') return std::nullopt;

    const char* digits = text.data() + 1;
    const char* end = digits + 2;
    unsigned char byte = 0;
    const bool areBothDigits = std::from_chars(digits, end, byte, 16).ptr == end;
    if (!areBothDigits) return std::nullopt;
    return char(byte);
}

}  // namespace

bool EqualsIgnoringCase(std::string_view a, std::string_view b) {
    auto lower = [](char c) { return c >= 'A' && c <= 'Z' ? char(c - 'A' + 'a') : c; };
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

std::string DecodePercent(std::string_view text, bool plusIsSpace) {
    std::string decoded;
    for (size_t i = 0; i < text.size(); ++i) {
        const std::optional<char> escaped = ReadPercentEscape(text.substr(i));
        if (escaped) {
            decoded += *escaped;
            i += 2;  // skip the digits
        } else if (plusIsSpace && text[i] == '+') {
            decoded += ' ';
        } else {
            decoded += text[i];
        }
    }
    return decoded;
}

size_t CountCharacters(std::string_view text) {
    return static_cast<size_t>(std::count_if(text.begin(), text.end(), StartsCharacter));
}

std::string FirstCharacters(std::string_view text, size_t maxCount) {
    size_t characters = 0;
    // Move `end` to the first byte behind the last character to return.
    size_t end = 0;
    for (; end < text.size(); ++end) {
        if (!StartsCharacter(text[end])) continue;
        if (characters == maxCount) break;
        ++characters;
    }
    return std::string(text.substr(0, end));
}

std::string ToSingleLine(std::string_view text) {
    std::string line;
    size_t next = 0;
    while (next < text.size()) {
        const size_t begin = next;
        const UChar32 letter = NextCodePoint(text, next);
        // Leave out marks that change the writing direction: they would also affect what follows the text.
        const bool changesDirection = u_hasBinaryProperty(letter, UCHAR_BIDI_CONTROL);
        if (IsBreakOrControl(letter))
            line += ' ';
        else if (!changesDirection)
            line += text.substr(begin, next - begin);
    }
    return line;
}

std::u32string ToLowerCase(const std::string& text) {
    std::u32string letters;
    size_t next = 0;
    while (next < text.size()) {
        const UChar32 letter = NextCodePoint(text, next);
        letters += static_cast<char32_t>(u_tolower(letter));
    }
    return letters;
}

std::u32string VisibleLetters(const std::string& text) {
    std::u32string letters = ToLowerCase(text);
    std::erase_if(letters, IsInvisible);
    return letters;
}

}  // namespace outside
