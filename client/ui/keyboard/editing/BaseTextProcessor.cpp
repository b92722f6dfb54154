#include "client/ui/keyboard/editing/BaseTextProcessor.h"

#include <unicode/brkiter.h>
#include <unicode/unistr.h>

#include <algorithm>

#include "engine/base/Text.h"
#include "engine/ui/Clipboard.h"

namespace Telvo::VR::IME {

using engine::ui::Clipboard;
using engine::ui::KeyCode;

namespace {

/// Returns the index at which the visible character before `index` begins. That character can consist of
/// several code points, such as an emoji or a letter with an accent.
int CharacterBefore(const std::u32string& text, int index) {
    UErrorCode status = U_ZERO_ERROR;
    static icu::BreakIterator* characters =
        icu::BreakIterator::createCharacterInstance(icu::Locale::getRoot(), status);
    // Examine at most this many code points. Visible characters rarely have more, even emoji.
    constexpr int Longest = 32;
    const int from = std::max(index - Longest, 0);
    const auto units =
        icu::UnicodeString::fromUTF32(reinterpret_cast<const UChar32*>(text.data()) + from, index - from);
    if (!characters) return index - 1;
    characters->setText(units);
    const int32_t begin = characters->preceding(units.length());
    return begin < 0 ? index - 1 : from + units.countChar32(0, begin);
}

}  // namespace

void BaseTextProcessor::SetTextValue(const std::string& value) {
    _processedText = engine::ToCodePoints(value);
}

std::string BaseTextProcessor::TextValue() const { return engine::ToUtf8(_processedText); }

void BaseTextProcessor::SelectAll() {
    _caretNavigator->MoveCaretTo(0, false);
    _caretNavigator->MoveCaretTo(Length(), true);
}

void BaseTextProcessor::Append(char32_t c, int index) {
    _processedText += c;
    _caretNavigator->MoveCaretTo(index + 1, false);
}

void BaseTextProcessor::Replace(int from, int to, const std::u32string& with) {
    const int begin = std::clamp(std::min(from, to), 0, Length());
    const int end = std::clamp(std::max(from, to), 0, Length());
    _processedText.replace(static_cast<size_t>(begin), static_cast<size_t>(end - begin), with);
    _caretNavigator->MoveCaretTo(begin + static_cast<int>(with.size()), false);
}

bool BaseTextProcessor::HandleInputChar(char32_t c, int caretIndex, int selectionIndex) {
    if (Accepts(c)) Replace(caretIndex, selectionIndex, std::u32string(1, c));
    return true;
}

void BaseTextProcessor::ProcessShortcut(KeyCode key, int caretIndex, int selectionIndex) {
    const auto begin = static_cast<size_t>(std::min(caretIndex, selectionIndex));
    const auto count = static_cast<size_t>(std::abs(caretIndex - selectionIndex));
    if (key == KeyCode::A) {
        SelectAll();
    } else if (key == KeyCode::V) {
        std::u32string pasted = engine::ToCodePoints(engine::ReplaceAll(Clipboard::Get(), "\r\n", "\n"));
        std::erase_if(pasted, [this](char32_t c) { return !Accepts(c); });
        if (!pasted.empty()) Replace(caretIndex, selectionIndex, pasted);
    } else if (count > 0) {
        Clipboard::Set(engine::ToUtf8(_processedText.substr(begin, count)));
        if (key == KeyCode::X) Replace(caretIndex, selectionIndex, {});
    }
}

bool BaseTextProcessor::CollapseSelection(int caretIndex, int selectionIndex, bool extends, bool toEnd) {
    if (extends || caretIndex == selectionIndex) return false;
    _caretNavigator->MoveCaretTo(
        toEnd ? std::max(caretIndex, selectionIndex) : std::min(caretIndex, selectionIndex), false);
    return true;
}

bool BaseTextProcessor::ProcessEvent(const engine::ui::KeyEvent& keyEvent, int caretIndex,
                                     int selectionIndex) {
    using namespace engine::ui;
    const bool extends = keyEvent.modifiers & ShiftKey, selection = caretIndex != selectionIndex;
    const bool shortcut = (keyEvent.modifiers & ShortcutKey) && !(keyEvent.modifiers & (AltKey | ShiftKey));
    const auto collapse = [&](bool toEnd) {
        return CollapseSelection(caretIndex, selectionIndex, extends, toEnd);
    };
    switch (keyEvent.code) {
        case KeyCode::Backspace:
            if (selection || caretIndex > 0)
                Replace(selection ? selectionIndex : CharacterBefore(_processedText, caretIndex), caretIndex,
                        {});
            return true;
        case KeyCode::Delete:
            if (selection || caretIndex < Length())
                Replace(caretIndex, selection ? selectionIndex : caretIndex + 1, {});
            return true;
        case KeyCode::Return:
        case KeyCode::KeypadEnter:
            return true;
        case KeyCode::Escape:
            return false;
        case KeyCode::UpArrow:
            if (!collapse(false)) _caretNavigator->MoveUp(false, extends);
            return true;
        case KeyCode::DownArrow:
            if (!collapse(true)) _caretNavigator->MoveDown(false, extends);
            return true;
        case KeyCode::LeftArrow:
            if (!collapse(false)) _caretNavigator->MoveLeft(extends);
            return true;
        case KeyCode::RightArrow:
            if (!collapse(true)) _caretNavigator->MoveRight(extends);
            return true;
        case KeyCode::Home:
            _caretNavigator->MoveCaretTo(0, extends);
            return true;
        case KeyCode::End:
            _caretNavigator->MoveCaretTo(Length(), extends);
            return true;
        case KeyCode::A:
        case KeyCode::C:
        case KeyCode::V:
        case KeyCode::X:
            if (shortcut) ProcessShortcut(keyEvent.code, caretIndex, selectionIndex);
            break;
        default:
            break;
    }
    // Depending on the device, a line break arrives as character 3, '\r' or '\n'. Store all of them as '\n'.
    const char32_t c = keyEvent.character == 3 || keyEvent.character == U'\r' ? U'\n' : keyEvent.character;
    return c == 0 || HandleInputChar(c, caretIndex, selectionIndex);
}

}  // namespace Telvo::VR::IME
