#pragma once

#include "client/ui/keyboard/EnKeyboard.h"
#include "client/ui/keyboard/IKeyboardController.h"
#include "client/ui/keyboard/PinyinKeyboard.h"

namespace Telvo::VR::IME::Keyboard {

/// The logic of the keyboard: switches between the input methods, and passes the input on to the current text
/// field.
///
/// An object that is created with the input method NONE ignores all input.
class VRKeyboardImpl : public IKeyboard {
public:
    VRKeyboardImpl(IKeyboardController& controller, ICandidatePager* candidatePager,
                   SupportedInputMethod imType);

    bool IsActive() const override;
    void SetActive(bool active) override;
    bool IsDone() const override { return _currentActiveKeyboard && _currentActiveKeyboard->IsDone(); }
    bool WasCanceled() const override {
        return _currentActiveKeyboard && _currentActiveKeyboard->WasCanceled();
    }
    void FinishInput(FinishAction action) override;
    void ProcessKeyDown(engine::ui::KeyCode code, char32_t c, uint32_t modifiers) override;
    void SetInputField(IVrInputField* inputField) override;
    IVrInputField* GetInputField() const override;
    bool IsCapsLock() const override {
        return _currentActiveKeyboard && _currentActiveKeyboard->IsCapsLock();
    }
    void ClearInput() override;
    SupportedInputMethod GetCurrentInputMethod() const override;
    void InputSequence(const std::string& input) override;

    void ActiveEnglish();
    void ActivePinyin();
    void SwitchInputMethod();
    bool IsComposing() const { return _zhKeyboard.IsComposing(); }
    /// Hides the keyboard if there is no text field that accepts input. Must be called every frame.
    void Update();

private:
    void SwitchTo(AbstractKeyboard& next, AbstractKeyboard& previous, SupportedInputMethod method);

    IKeyboardController& _keyboardController;
    IKeyboard* _currentActiveKeyboard = nullptr;
    EnKeyboard _enKeyboard;
    PinyinKeyboard _zhKeyboard;
    engine::Ref<IVrInputField> _inputField;
    SupportedInputMethod _imType = SupportedInputMethod::NONE;
};

}  // namespace Telvo::VR::IME::Keyboard
