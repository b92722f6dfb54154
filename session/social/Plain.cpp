#include "session/social/Plain.h"

#include <unicode/uchar.h>

#include <algorithm>

#include "client/core/Localization.h"

namespace Hotfix {

namespace {

bool IsBlank(char32_t letter) {
    const auto code = static_cast<UChar32>(letter);
    return u_isUWhiteSpace(code) || u_isISOControl(code);
}

/// With such marks a name may look like another one, and a text may turn what stands behind it.
bool TurnsText(char32_t letter) {
    return u_hasBinaryProperty(static_cast<UChar32>(letter), UCHAR_BIDI_CONTROL);
}

}  // namespace

std::string OneLine(const std::string& text, size_t most) {
    // Others may send megabytes.
    constexpr size_t LongestLetter = 4;
    std::u32string letters = engine::ToCodePoints(text.substr(0, most * LongestLetter)).substr(0, most);
    std::erase_if(letters, TurnsText);
    const auto begin = std::ranges::find_if_not(letters, IsBlank);
    letters.erase(letters.begin(), begin);
    while (!letters.empty() && IsBlank(letters.back())) letters.pop_back();
    constexpr char32_t LineEnd = U'\u2028', ParagraphEnd = U'\u2029';
    for (char32_t& letter : letters)
        if (u_isISOControl(static_cast<UChar32>(letter)) || letter == LineEnd || letter == ParagraphEnd)
            letter = U' ';
    return engine::ToUtf8(letters);
}

std::string ForToast(const std::string& text, size_t room) {
    const std::u32string letters = engine::ToCodePoints(OneLine(text, 2 * room));
    constexpr char32_t FirstWide = 0x1100;
    size_t taken = 0, count = 0;
    while (count < letters.size() && (taken += letters[count] < FirstWide ? 1 : 2) <= room) ++count;
    return engine::ToUtf8(letters.substr(0, count)) + (count < letters.size() ? "…" : "");
}

std::string ForToast(const std::vector<std::string>& names) {
    const std::string first = names.empty() ? "" : ForToast(names.front());
    return names.size() < 2
               ? first
               : Telvo::Zuzi::QEL::MetaCore::Localization::Get("friend_many", first, names.size());
}

}  // namespace Hotfix
