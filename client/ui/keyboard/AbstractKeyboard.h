#pragma once

#include "client/ui/keyboard/editing/IKeyboard.h"
#include "engine/base/Object.h"

namespace Telvo::VR::IME::Keyboard {

/// Base class of the input methods, English and pinyin. Turns pressed keys into key events for a text field.
class AbstractKeyboard : public IKeyboard {
public:
    IVrInputField* GetInputField() const override { return _inputField.Get(); }
    bool IsActive() const override { return _isActive; }
    /// If `active` is true, starts a new input with caps lock off. Otherwise, ends the current input.
    void SetActive(bool active) override;
    bool IsDone() const override { return _isDone; }
    bool WasCanceled() const override { return _wasCanceled; }
    void FinishInput(FinishAction action) override;
    void ClearInput() override;
    void SetInputField(IVrInputField* inputField) override { _inputField = inputField; }
    bool IsCapsLock() const override { return _isCapsLock; }

protected:
    virtual void KeyPressEvent(engine::ui::KeyCode code, char32_t c, uint32_t modifiers);
    /// Sends each character to the text field, as a key event without a key code.
    void TypeCharacters(std::u32string_view characters);
    void SetCapsLock(bool on);
    /// Returns whether the keyboard handles keys: only while it's active and has a text field.
    bool TakesKeys() const { return _isActive && _inputField; }

private:
    engine::Ref<IVrInputField> _inputField;
    /// `_isDone`: FinishInput() has ended the current input. `_wasCanceled`: the current input has ended
    /// without that.
    bool _wasCanceled = false, _isDone = false, _isActive = false, _isCapsLock = false;
};

}  // namespace Telvo::VR::IME::Keyboard
