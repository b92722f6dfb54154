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
    // If ICU can't find the beginning, take a single code point.
    const int previousCodePoint = index - 1;

    UErrorCode status = U_ZERO_ERROR;
    static icu::BreakIterator* characters =
        icu::BreakIterator::createCharacterInstance(icu::Locale::getRoot(), status);
    if (!characters) return previousCodePoint;

    // Examine at most this many code points. Visible characters rarely have more, even emoji.
    constexpr int MaxCodePoints = 32;
    const int examinedFrom = std::max(index - MaxCodePoints, 0);
    const auto* codePoints = reinterpret_cast<const UChar32*>(text.data());
    const auto examined = icu::UnicodeString::fromUTF32(codePoints + examinedFrom, index - examinedFrom);

    characters->setText(examined);
    const int32_t begin = characters->preceding(examined.length());
    if (begin < 0) return previousCodePoint;

    // `begin` counts UTF-16 units, the result counts code points.
    return examinedFrom + examined.countChar32(0, begin);
}

}  // namespace

void BaseTextProcessor::SetTextValue(const std::string& value) {
    _processedText = engine::ToCodePoints(value);
}

std::string BaseTextProcessor::TextValue() const { return engine::ToUtf8(_processedText); }

void BaseTextProcessor::SelectAll() {
    _caretNavigator->MoveCaretTo(0, /*withSelection=*/false);
    _caretNavigator->MoveCaretTo(Length(), /*withSelection=*/true);
}

void BaseTextProcessor::Append(char32_t c, int index) {
    _processedText += c;
    _caretNavigator->MoveCaretTo(index + 1, /*withSelection=*/false);
}

/// Replaces the text between two positions, which can be in any order. Moves the caret to the end of the new
/// text.
void BaseTextProcessor::Replace(int from, int to, const std::u32string& newText) {
    const int begin = std::clamp(std::min(from, to), 0, Length());
    const int end = std::clamp(std::max(from, to), 0, Length());
    _processedText.replace(static_cast<size_t>(begin), static_cast<size_t>(end - begin), newText);
    _caretNavigator->MoveCaretTo(begin + static_cast<int>(newText.size()), /*withSelection=*/false);
}

/// Types a character, if the text may contain it. Always returns true: no character ends the input.
bool BaseTextProcessor::HandleInputChar(char32_t c, int caretIndex, int selectionIndex) {
    if (Accepts(c)) Replace(caretIndex, selectionIndex, std::u32string(1, c));
    return true;
}

/// Selects all, copies, cuts or pastes, depending on the key.
void BaseTextProcessor::ProcessShortcut(KeyCode key, int caretIndex, int selectionIndex) {
    if (key == KeyCode::A) {  // select all
        SelectAll();
        return;
    }
    if (key == KeyCode::V) {  // paste
        Paste(caretIndex, selectionIndex);
        return;
    }

    // C copies, X cuts. Without a selection, both leave the clipboard as it is.
    const bool hasSelection = caretIndex != selectionIndex;
    if (!hasSelection) return;

    const auto begin = static_cast<size_t>(std::min(caretIndex, selectionIndex));
    const auto count = static_cast<size_t>(std::abs(caretIndex - selectionIndex));
    Clipboard::Set(engine::ToUtf8(_processedText.substr(begin, count)));
    if (key == KeyCode::X) Remove(caretIndex, selectionIndex);
}

/// Replaces the selection by the text in the clipboard, without the characters that the field doesn't accept.
void BaseTextProcessor::Paste(int caretIndex, int selectionIndex) {
    const std::string copied = engine::ReplaceAll(Clipboard::Get(), "\r\n", "\n");
    std::u32string pasted = engine::ToCodePoints(copied);
    std::erase_if(pasted, [this](char32_t c) { return !Accepts(c); });
    if (!pasted.empty()) Replace(caretIndex, selectionIndex, pasted);
}

void BaseTextProcessor::ProcessArrowKey(KeyCode key, bool extendsSelection, int caretIndex,
                                        int selectionIndex) {
    // If text is selected, an arrow key without Shift only clears the selection, and moves the caret to the
    // end that the arrow points to.
    const bool clearsSelection = caretIndex != selectionIndex && !extendsSelection;
    if (clearsSelection) {
        const bool pointsForward = key == KeyCode::RightArrow || key == KeyCode::DownArrow;
        const int end =
            pointsForward ? std::max(caretIndex, selectionIndex) : std::min(caretIndex, selectionIndex);
        _caretNavigator->MoveCaretTo(end, /*withSelection=*/false);
        return;
    }

    if (key == KeyCode::UpArrow) _caretNavigator->MoveUp(/*goToFirstChar=*/false, extendsSelection);
    if (key == KeyCode::DownArrow) _caretNavigator->MoveDown(/*goToLastChar=*/false, extendsSelection);
    if (key == KeyCode::LeftArrow) _caretNavigator->MoveLeft(extendsSelection);
    if (key == KeyCode::RightArrow) _caretNavigator->MoveRight(extendsSelection);
}

bool BaseTextProcessor::ProcessEvent(const engine::ui::KeyEvent& keyEvent, int caretIndex,
                                     int selectionIndex) {
    using namespace engine::ui;
    // The two results of this function.
    constexpr bool GoesOn = true, EndsInput = false;

    const bool hasSelection = caretIndex != selectionIndex;
    const bool extendsSelection = keyEvent.modifiers & ShiftKey;
    const bool isShortcut = (keyEvent.modifiers & ShortcutKey) && !(keyEvent.modifiers & (AltKey | ShiftKey));

    switch (keyEvent.code) {
        case KeyCode::Escape:
            return EndsInput;
        case KeyCode::Return:
        case KeyCode::KeypadEnter:
            // These keys do nothing. A line break is typed as a character without a key code.
            return GoesOn;

        case KeyCode::Backspace:
            if (hasSelection)
                Remove(selectionIndex, caretIndex);
            else if (caretIndex > 0)
                Remove(CharacterBefore(_processedText, caretIndex), caretIndex);
            return GoesOn;
        case KeyCode::Delete:
            if (hasSelection)
                Remove(selectionIndex, caretIndex);
            else if (caretIndex < Length())
                Remove(caretIndex, caretIndex + 1);
            return GoesOn;

        case KeyCode::UpArrow:
        case KeyCode::DownArrow:
        case KeyCode::LeftArrow:
        case KeyCode::RightArrow:
            ProcessArrowKey(keyEvent.code, extendsSelection, caretIndex, selectionIndex);
            return GoesOn;
        case KeyCode::Home:
            _caretNavigator->MoveCaretTo(0, extendsSelection);
            return GoesOn;
        case KeyCode::End:
            _caretNavigator->MoveCaretTo(Length(), extendsSelection);
            return GoesOn;

        case KeyCode::A:
        case KeyCode::C:
        case KeyCode::V:
        case KeyCode::X:
            // The key events of shortcuts have no character, so they don't type anything below.
            if (isShortcut) ProcessShortcut(keyEvent.code, caretIndex, selectionIndex);
            break;
        default:
            break;
    }

    // All other keys type their character, if they have one.
    if (keyEvent.character == 0) return GoesOn;
    // Depending on the device, a line break arrives as character 3, '\r' or '\n'. Store all of them as '\n'.
    const bool isLineBreak = keyEvent.character == 3 || keyEvent.character == U'\r';
    return HandleInputChar(isLineBreak ? U'\n' : keyEvent.character, caretIndex, selectionIndex);
}

}  // namespace Telvo::VR::IME
