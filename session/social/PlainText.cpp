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

bool IsLineBreakOrControl(char32_t letter) {
    constexpr char32_t LineEnd = U'\u2028', ParagraphEnd = U'\u2029';
    return u_isISOControl(static_cast<UChar32>(letter)) || letter == LineEnd || letter == ParagraphEnd;
}

}  // namespace

std::string OneLine(const std::string& text, size_t maxCharacters) {
    // Other players may send megabytes, so cut the text before decoding it.
    constexpr size_t MaxBytesPerCharacter = 4;
    const std::string beginning = text.substr(0, maxCharacters * MaxBytesPerCharacter);
    std::u32string letters = engine::ToCodePoints(beginning).substr(0, maxCharacters);

    std::erase_if(letters, IsBidiControl);
    const auto firstVisible = std::ranges::find_if_not(letters, IsBlank);
    letters.erase(letters.begin(), firstVisible);
    while (!letters.empty() && IsBlank(letters.back())) letters.pop_back();

    for (char32_t& letter : letters)
        if (IsLineBreakOrControl(letter)) letter = U' ';
    return engine::ToUtf8(letters);
}

std::string ToastText(const std::string& text, size_t room) {
    // Each letter takes at least one column, so this is more than enough. If letters are left over below, the
    // text is cut.
    const std::u32string letters = engine::ToCodePoints(OneLine(text, 2 * room));

    // Count the letters that fit. Chinese characters and others from `FirstWide` on take two columns.
    constexpr char32_t FirstWide = 0x1100;
    size_t columns = 0, count = 0;
    for (; count < letters.size(); ++count) {
        columns += letters[count] < FirstWide ? 1 : 2;
        if (columns > room) break;
    }

    const bool isCut = count < letters.size();
    return engine::ToUtf8(letters.substr(0, count)) + (isCut ? "…" : "");
}

std::string ToastText(const std::vector<std::string>& names) {
    if (names.empty()) return "";
    const std::string first = ToastText(names.front());
    if (names.size() == 1) return first;
    return Telvo::Zuzi::QEL::MetaCore::Localization::Get("friend_many", first, names.size());
}

}  // namespace Hotfix
