#include "client/ui/keyboard/AbstractKeyboard.h"

#include "client/ui/keyboard/KeyboardEventListeners.h"

namespace Telvo::VR::IME::Keyboard {

using engine::ui::KeyCode;

void AbstractKeyboard::SetActive(bool active) {
    if (active) _isDone = false;
    _isActive = active;
    _wasCanceled = !_isDone && !active;
    if (active) SetCapsLock(false);
}

void AbstractKeyboard::FinishInput(FinishAction action) {
    const engine::Ref<IVrInputField> field = _inputField;
    if (_inputField) _inputField->FinishInput();
    // A handler that was called by FinishInput() may have activated another field. Leave that field alone.
    if (!(_inputField == field.Get())) return;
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
