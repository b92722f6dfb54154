#include "session/social/PlainText.h"

#include <unicode/uchar.h>

#include <algorithm>

#include "client/core/Localization.h"

namespace Hotfix {

namespace {

bool IsBlank(char32_t letter) {
    const auto code = static_cast<UChar32>(letter);
    return u_isUWhiteSpace(code) || u_isISOControl(code);
}

/// Returns whether `letter` is an invisible character that changes the text direction. Such characters can
/// make a player's name look like another name, or reverse the text that follows.
bool IsBidiControl(char32_t letter) {
    return u_hasBinaryProperty(static_cast<UChar32>(letter), UCHAR_BIDI_CONTROL);
}

}  // namespace

std::string OneLine(const std::string& text, size_t most) {
    // Other players may send megabytes, so cut the text before decoding it.
    constexpr size_t MaxBytesPerCharacter = 4;
    std::u32string letters =
        engine::ToCodePoints(text.substr(0, most * MaxBytesPerCharacter)).substr(0, most);
    std::erase_if(letters, IsBidiControl);
    const auto begin = std::ranges::find_if_not(letters, IsBlank);
    letters.erase(letters.begin(), begin);
    while (!letters.empty() && IsBlank(letters.back())) letters.pop_back();
    constexpr char32_t LineEnd = U'\u2028', ParagraphEnd = U'\u2029';
    for (char32_t& letter : letters)
        if (u_isISOControl(static_cast<UChar32>(letter)) || letter == LineEnd || letter == ParagraphEnd)
            letter = U' ';
    return engine::ToUtf8(letters);
}

std::string ToastText(const std::string& text, size_t room) {
    const std::u32string letters = engine::ToCodePoints(OneLine(text, 2 * room));
    constexpr char32_t FirstWide = 0x1100;
    size_t taken = 0, count = 0;
    while (count < letters.size() && (taken += letters[count] < FirstWide ? 1 : 2) <= room) ++count;
    return engine::ToUtf8(letters.substr(0, count)) + (count < letters.size() ? "…" : "");
}

std::string ToastText(const std::vector<std::string>& names) {
    const std::string first = names.empty() ? "" : ToastText(names.front());
    return names.size() < 2
               ? first
               : Telvo::Zuzi::QEL::MetaCore::Localization::Get("friend_many", first, names.size());
}

}  // namespace Hotfix
