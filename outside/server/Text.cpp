#include "outside/server/Text.h"

#include <algorithm>
#include <charconv>
#include <clocale>
#include <cwctype>

namespace outside {

namespace {

bool BeginsLetter(char byte) { return (byte & 0xC0) != 0x80; }

/// In Unicode. A damaged letter has some number, too.
char32_t NumberOf(std::string_view letter) {
    const auto first = static_cast<unsigned char>(letter[0]);
    char32_t number = letter.size() == 1 ? first : first & (0x7F >> std::min<size_t>(letter.size(), 7));
    for (const char byte : letter.substr(1)) number = number << 6 | (byte & 0x3F);
    return number;
}

bool BreaksLine(char32_t letter) {
    return letter < 0x20 || (letter >= 0x7F && letter < 0xA0) || letter == 0x2028 || letter == 0x2029;
}

bool TurnsText(char32_t letter) {
    return letter == 0x61C || letter == 0x200E || letter == 0x200F ||
           (letter >= 0x202A && letter <= 0x202E) || (letter >= 0x2066 && letter <= 0x2069);
}

bool IsInvisible(wchar_t letter) {
    // First and last: blanks, marks of direction and of what belongs together, and letters that only fill.
    constexpr std::pair<wchar_t, wchar_t> Ranges[] = {
        {0, 0x20},        {0x7F, 0xA0},     {0xAD, 0xAD},     {0x34F, 0x34F},   {0x61C, 0x61C},
        {0x115F, 0x1160}, {0x1680, 0x1680}, {0x17B4, 0x17B5}, {0x180B, 0x180F}, {0x2000, 0x200F},
        {0x2028, 0x202F}, {0x205F, 0x206F}, {0x2800, 0x2800}, {0x3000, 0x3000}, {0x3164, 0x3164},
        {0xFE00, 0xFE0F}, {0xFEFF, 0xFEFF}, {0xFFA0, 0xFFA0}, {0xFFF0, 0xFFFB}, {0xE0000, 0xE0FFF}};
    return std::ranges::any_of(
        Ranges, [&](const auto& range) { return range.first <= letter && letter <= range.second; });
}

}  // namespace

bool SameName(std::string_view a, std::string_view b) {
    auto lower = [](char c) { return c >= 'A' && c <= 'Z' ? char(c + 32) : c; };
    return std::equal(a.begin(), a.end(), b.begin(), b.end(),
                      [&](char x, char y) { return lower(x) == lower(y); });
}

std::string FindHeader(const Headers& headers, std::string_view name) {
    for (const auto& [key, value] : headers) {
        if (SameName(key, name)) return value;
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

size_t CountLetters(std::string_view text) {
    return static_cast<size_t>(std::count_if(text.begin(), text.end(), BeginsLetter));
}

std::string FirstLetters(std::string_view text, size_t most) {
    const auto isTooMuch = [&](char byte) { return BeginsLetter(byte) && most-- == 0; };
    return {text.begin(), std::find_if(text.begin(), text.end(), isTooMuch)};
}

std::string OnOneLine(std::string_view text) {
    std::string line;
    while (!text.empty()) {
        const auto end = std::find_if(text.begin() + 1, text.end(), BeginsLetter);
        const std::string_view letter(text.begin(), end);
        const char32_t number = NumberOf(letter);
        if (BreaksLine(number))
            line += ' ';
        else if (!TurnsText(number))
            line += letter;
        text.remove_prefix(letter.size());
    }
    return line;
}

std::wstring InSmallLetters(const std::string& text) {
    static const locale_t anyScript = newlocale(LC_CTYPE_MASK, "C.UTF-8", nullptr);
    const locale_t before = uselocale(anyScript);
    std::wstring letters(text.size(), L'\0');
    letters.resize(std::min(std::mbstowcs(letters.data(), text.c_str(), letters.size()), letters.size()));
    std::transform(letters.begin(), letters.end(), letters.begin(), std::towlower);
    uselocale(before);
    return letters;
}

std::wstring VisibleLetters(const std::string& text) {
    std::wstring letters = InSmallLetters(text);
    std::erase_if(letters, IsInvisible);
    return letters;
}

}  // namespace outside
