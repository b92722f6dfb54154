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
    const bool composing = IsComposing();
    switch (code) {
        case KeyCode::Backspace:
            if (composing) return DeleteLetter();
            HideCandidates();
            break;
        case KeyCode::Return:
        case KeyCode::KeypadEnter:
            if (composing) return FlushBuffer();
            break;
        case KeyCode::CapsLock:
            return SetCapsLock(!IsCapsLock());
        default:
            if (u_isalpha(static_cast<UChar32>(c))) {
                if (_compositionString.size() >= InputMethod::MAX_INPUT_LENGTH) return;
                _compositionString += c;
                return Convert();
            }
            if (composing) FlushBuffer();
    }
    KeyPressEvent(code, c, modifiers);
}

void PinyinKeyboard::Convert() {
    InputMethod::HandleInput(engine::ToUtf8(_compositionString));
    if (_candidatePager) _candidatePager->UpdateWords();
}

void PinyinKeyboard::DeleteLetter() {
    _compositionString.pop_back();
    if (IsComposing())
        Convert();
    else
        HideCandidates();
}

void PinyinKeyboard::HideCandidates() {
    if (_candidatePager) _candidatePager->Hide();
}

void PinyinKeyboard::FlushBuffer() {
    const std::u32string letters = std::exchange(_compositionString, {});
    TypeCharacters(letters);
    HideCandidates();
}

void PinyinKeyboard::OnCandidateClick(std::shared_ptr<const CandidateInfo> candidate) {
    _compositionString.erase(0, std::max(candidate->MatchLength, 0));
    InputSequence(candidate->Word);
    if (!InputMethod::HandleSelection(engine::ToUtf8(_compositionString), candidate->PageNumber,
                                      candidate->IndexInPage))
        HideCandidates();
    else if (_candidatePager)
        _candidatePager->UpdateWords();
}

void PinyinKeyboard::InputSequence(const std::string& input) { TypeCharacters(engine::ToCodePoints(input)); }

void PinyinKeyboard::SetActive(bool active) {
    if (!active && IsActive()) FlushBuffer();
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
