#include "client/ui/keyboard/PinyinKeyboard.h"

#include <unicode/uchar.h>

#include <algorithm>

#include "client/ui/keyboard/input/InputMethod.h"
#include "engine/base/Text.h"

namespace Telvo::VR::IME::Keyboard {

using engine::ui::KeyCode;

PinyinKeyboard::PinyinKeyboard(ICandidatePager* candidatePager) : _candidatePager(candidatePager) {
    if (_candidatePager)
        _candidatePager->SetOnCandidateClickDelegate({this, &PinyinKeyboard::OnCandidateClick});
}

PinyinKeyboard::~PinyinKeyboard() {
    if (_candidatePager) _candidatePager->SetOnCandidateClickDelegate({});
}

void PinyinKeyboard::ProcessKeyDown(KeyCode code, char32_t c, uint32_t modifiers) {
    if (!TakesKeys()) return;

    switch (code) {
        case KeyCode::CapsLock:
            SetCapsLock(!IsCapsLock());
            return;
        case KeyCode::Backspace:
            if (IsComposing()) {
                DeleteLetter();
                return;
            }
            // The candidate strip can still show words that may follow the last chosen one.
            HideCandidates();
            break;
        case KeyCode::Return:
        case KeyCode::KeypadEnter:
            if (IsComposing()) {
                FlushBuffer();
                return;
            }
            break;
        default:
            if (u_isalpha(static_cast<UChar32>(c))) {
                AddLetter(c);
                return;
            }
            // Any other character ends the word. The text field gets the word's letters first.
            if (IsComposing()) FlushBuffer();
    }

    // This key doesn't belong to a pinyin word, so it goes to the text field.
    KeyPressEvent(code, c, modifiers);
}

void PinyinKeyboard::AddLetter(char32_t letter) {
    if (_compositionString.size() >= InputMethod::MAX_INPUT_LENGTH) return;
    _compositionString += letter;
    ShowCandidates();
}

/// Deletes the last of the letters that the user hasn't turned into words yet. There must be one.
void PinyinKeyboard::DeleteLetter() {
    _compositionString.pop_back();
    if (IsComposing())
        ShowCandidates();
    else
        HideCandidates();
}

void PinyinKeyboard::ShowCandidates() {
    InputMethod::HandleInput(engine::ToUtf8(_compositionString));
    if (_candidatePager) _candidatePager->UpdateWords();
}

void PinyinKeyboard::HideCandidates() {
    if (_candidatePager) _candidatePager->Hide();
}

void PinyinKeyboard::FlushBuffer() {
    const std::u32string letters = std::exchange(_compositionString, {});
    TypeCharacters(letters);
    HideCandidates();
}

/// Types the word that the user has chosen.
void PinyinKeyboard::OnCandidateClick(std::shared_ptr<const CandidateInfo> candidate) {
    // The word replaces the letters that it stands for.
    _compositionString.erase(0, std::max(candidate->MatchLength, 0));
    InputSequence(candidate->Word);

    // Offer words for the remaining letters or, if there are none, words that may come next.
    const bool hasResult = InputMethod::HandleSelection(engine::ToUtf8(_compositionString),
                                                        candidate->PageNumber, candidate->IndexInPage);
    if (!hasResult)
        HideCandidates();
    else if (_candidatePager)
        _candidatePager->UpdateWords();
}

void PinyinKeyboard::InputSequence(const std::string& input) { TypeCharacters(engine::ToCodePoints(input)); }

void PinyinKeyboard::SetActive(bool active) {
    // When the keyboard is hidden or the language changes, the text field keeps the letters typed so far.
    const bool isEnding = IsActive() && !active;
    if (isEnding) FlushBuffer();

    AbstractKeyboard::SetActive(active);
}

void PinyinKeyboard::FinishInput(FinishAction action) {
    if (IsComposing()) FlushBuffer();
    AbstractKeyboard::FinishInput(action);
}

void PinyinKeyboard::ClearInput() {
    _compositionString.clear();
    HideCandidates();
    AbstractKeyboard::ClearInput();
}

}  // namespace Telvo::VR::IME::Keyboard
