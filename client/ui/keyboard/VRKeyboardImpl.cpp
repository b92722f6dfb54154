#include "client/ui/keyboard/VRKeyboardImpl.h"

#include "client/ui/keyboard/KeyboardEventListeners.h"

namespace Telvo::VR::IME::Keyboard {

using engine::ui::KeyCode;

VRKeyboardImpl::VRKeyboardImpl(IKeyboardController& controller, ICandidatePager* candidatePager,
                               SupportedInputMethod imType)
    : _keyboardController(controller), _zhKeyboard(candidatePager) {
    // With the method NONE, there is no current keyboard, and all input is ignored.
    if (imType == SupportedInputMethod::PINYIN) ActivePinyin();
    if (imType == SupportedInputMethod::ENGLISH) ActiveEnglish();
}

// --- Input methods

void VRKeyboardImpl::ActiveEnglish() { SwitchTo(_enKeyboard, _zhKeyboard, SupportedInputMethod::ENGLISH); }

void VRKeyboardImpl::ActivePinyin() { SwitchTo(_zhKeyboard, _enKeyboard, SupportedInputMethod::PINYIN); }

/// Replaces the keyboard `previous` by `next`, which is the one for `method`.
void VRKeyboardImpl::SwitchTo(AbstractKeyboard& next, AbstractKeyboard& previous,
                              SupportedInputMethod method) {
    previous.SetActive(false);
    next.SetActive(true);
    next.SetInputField(_inputField.Get());

    _imType = method;
    _currentActiveKeyboard = &next;
    // Some keys depend on the language.
    KeyboardEventListeners::IMSwitchListeners.Raise(method);
}

/// Switches from Chinese to English, or back. Without an input method (NONE), there is nothing to switch.
void VRKeyboardImpl::SwitchInputMethod() {
    if (_imType == SupportedInputMethod::PINYIN)
        ActiveEnglish();
    else if (_imType == SupportedInputMethod::ENGLISH)
        ActivePinyin();
}

SupportedInputMethod VRKeyboardImpl::GetCurrentInputMethod() const {
    return _currentActiveKeyboard ? _currentActiveKeyboard->GetCurrentInputMethod()
                                  : SupportedInputMethod::NONE;
}

// --- Focus

/// Sends all further keys to this field. Deactivates the field that received them before.
void VRKeyboardImpl::SetInputField(IVrInputField* inputField) {
    if (!_currentActiveKeyboard) return;

    const bool isOtherField = _inputField != inputField;
    if (isOtherField) {
        // Pinyin letters that the user hasn't turned into words yet belong to the old field. Send them before
        // that field is deactivated.
        _zhKeyboard.FlushBuffer();
        if (_inputField) _inputField->DeactivateInputField();
        _inputField = inputField;
    }
    // Pass the same field on again, too, because the current keyboard forgets its field at the end of an
    // input.
    _currentActiveKeyboard->SetInputField(inputField);
}

IVrInputField* VRKeyboardImpl::GetInputField() const {
    return _currentActiveKeyboard ? _currentActiveKeyboard->GetInputField() : nullptr;
}

bool VRKeyboardImpl::IsActive() const {
    return _currentActiveKeyboard && _currentActiveKeyboard->IsActive() &&
           _keyboardController.IsKeyboardVisible();
}

/// Shows or hides the keyboard, and starts or ends the input.
void VRKeyboardImpl::SetActive(bool active) {
    if (!_currentActiveKeyboard) return;
    // Despite their names, these two functions show and hide the keyboard themselves.
    if (active)
        _keyboardController.OnKeyboardShow();
    else
        _keyboardController.OnKeyboardHide();
    _currentActiveKeyboard->SetActive(active);
}

void VRKeyboardImpl::Update() {
    if (!_currentActiveKeyboard) return;

    const IVrInputField* field = GetInputField();
    // The field may have been deactivated or disabled while the user was typing.
    const bool takesNoInput = !field || (_keyboardController.IsKeyboardVisible() && !field->IsInteractive());
    // Without a field, this happens in every frame, even if the keyboard is already hidden. So listeners of
    // OnHide must expect repeated calls.
    if (takesNoInput) SetActive(false);
}

// --- Typing

void VRKeyboardImpl::ProcessKeyDown(KeyCode code, char32_t c, uint32_t modifiers) {
    if (!_currentActiveKeyboard) return;
    // The key that switches the language sends F1.
    if (code == KeyCode::F1)
        SwitchInputMethod();
    else
        _currentActiveKeyboard->ProcessKeyDown(code, c, modifiers);
}

void VRKeyboardImpl::InputSequence(const std::string& input) {
    if (_currentActiveKeyboard) _currentActiveKeyboard->InputSequence(input);
}

void VRKeyboardImpl::ClearInput() {
    if (_currentActiveKeyboard) _currentActiveKeyboard->ClearInput();
}

/// Ends the input for the current field, and reports its text. After that, hides the keyboard if `action` is
/// Done, unless a handler has activated another field: then the user goes on typing there.
void VRKeyboardImpl::FinishInput(FinishAction action) {
    if (!_currentActiveKeyboard) return;

    // First send the pinyin letters that the user hasn't turned into words yet, so that the reported text
    // contains them.
    if (_zhKeyboard.IsComposing()) _zhKeyboard.FlushBuffer();

    const engine::Ref<IVrInputField> finished = _inputField;
    if (finished) _keyboardController.OnEndEdit(finished->TextValue());

    // OnEndEdit() calls handlers. If one of them has activated another field, the current keyboard already
    // belongs to that field. So finish only the old one.
    const bool wasReplaced = finished && _inputField != finished.Get();
    if (wasReplaced)
        finished->FinishInput();
    else
        _currentActiveKeyboard->FinishInput(action);

    // Check again, because FinishInput() calls handlers, too.
    const bool hasNextField = _inputField && _inputField != finished.Get();
    if (action == FinishAction::Done && !hasNextField) SetActive(false);
}

}  // namespace Telvo::VR::IME::Keyboard
