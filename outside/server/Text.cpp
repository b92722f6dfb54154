#include "outside/server/Text.h"

#include <algorithm>
#include <charconv>
#include <clocale>
#include <cwctype>

namespace outside {

namespace {

bool BeginsLetter(char byte) { return (byte & 0xC0) != 0x80; }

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
    for (size_t i = 0; i < text.size(); ++i) {
        const auto byte = [&](size_t at) {
            return static_cast<unsigned char>(i + at < text.size() ? text[i + at] : 0);
        };
        // Those of Latin-1 take two bytes, the separators of lines and paragraphs three.
        const bool isLatin = byte(0) == 0xC2 && byte(1) >= 0x80 && byte(1) < 0xA0;
        const bool isSeparator = byte(0) == 0xE2 && byte(1) == 0x80 && (byte(2) == 0xA8 || byte(2) == 0xA9);
        line += byte(0) < ' ' || byte(0) == 0x7F || isLatin || isSeparator ? ' ' : text[i];
        i += isSeparator ? 2 : isLatin;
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

}  // namespace outside
