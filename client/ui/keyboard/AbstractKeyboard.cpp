#include "client/ui/keyboard/AbstractKeyboard.h"

#include "client/ui/keyboard/KeyboardEventListeners.h"

namespace Telvo::VR::IME::Keyboard {

using engine::ui::KeyCode;

void AbstractKeyboard::SetActive(bool active) {
    _isActive = active;
    if (active) {
        _isDone = false;
        _wasCanceled = false;
        SetCapsLock(false);
    } else {
        // If FinishInput() hasn't ended the input before, it counts as cancelled.
        _wasCanceled = !_isDone;
    }
}

void AbstractKeyboard::FinishInput(FinishAction action) {
    const engine::Ref<IVrInputField> finished = _inputField;
    if (finished) finished->FinishInput();

    // A handler that was called by FinishInput() may have activated another field. The input for that field
    // has only begun, so it isn't done.
    const bool wasReplaced = _inputField != finished.Get();
    if (wasReplaced) return;

    // After a search, the field stays active.
    if (action == FinishAction::Done) {
        if (_inputField) _inputField->DeactivateInputField();
        _inputField = nullptr;
    }
    _isDone = true;
}

void AbstractKeyboard::ClearInput() {
    if (_inputField) _inputField->SetTextValue("");
}

void AbstractKeyboard::KeyPressEvent(KeyCode code, char32_t c, uint32_t modifiers) {
    if (_inputField) _inputField->ProcessEvent({code, c, modifiers});
}

void AbstractKeyboard::TypeCharacters(std::u32string_view characters) {
    for (const char32_t c : characters) KeyPressEvent(KeyCode::None, c, engine::ui::NoModifier);
}

void AbstractKeyboard::SetCapsLock(bool on) {
    _isCapsLock = on;
    KeyboardEventListeners::ICapsLockListeners.Raise(on);
}

}  // namespace Telvo::VR::IME::Keyboard
