#pragma once

#include "client/ui/keyboard/editing/IKeyboard.h"
#include "engine/base/Object.h"

namespace Telvo::VR::IME::Keyboard {

/// One way to type: turns keys into key events for the text field that it was given.
class AbstractKeyboard : public IKeyboard {
public:
    IVrInputField* GetInputField() const override { return _inputField.Get(); }
    bool IsActive() const override { return _isActive; }
    /// Begins a new input, with caps lock off, or ends it.
    void SetActive(bool active) override;
    bool IsDone() const override { return _isDone; }
    bool WasCanceled() const override { return _wasCanceled; }
    void FinishInput(FinishAction action) override;
    void ClearInput() override;
    void SetInputField(IVrInputField* inputField) override { _inputField = inputField; }
    bool IsCapsLock() const override { return _isCapsLock; }

protected:
    virtual void KeyPressEvent(engine::ui::KeyCode code, char32_t c, uint32_t modifiers);
    /// Each character as a key without a number.
    void TypeCharacters(std::u32string_view characters);
    void SetCapsLock(bool on);
    /// Keys count only now.
    bool TakesKeys() const { return _isActive && _inputField; }

private:
    engine::Ref<IVrInputField> _inputField;
    bool _wasCanceled = false, _isDone = false, _isActive = false, _isCapsLock = false;
};

}  // namespace Telvo::VR::IME::Keyboard
