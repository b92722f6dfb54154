#include "client/ui/keyboard/VRKeyboardImpl.h"

#include "client/ui/keyboard/KeyboardEventListeners.h"

namespace Telvo::VR::IME::Keyboard {

using engine::ui::KeyCode;

VRKeyboardImpl::VRKeyboardImpl(IKeyboardController& controller, ICandidatePager* candidatePager,
                               SupportedInputMethod imType)
    : _keyboardController(controller), _zhKeyboard(candidatePager) {
    if (imType == SupportedInputMethod::PINYIN) ActivePinyin();
    if (imType == SupportedInputMethod::ENGLISH) ActiveEnglish();
}

// --- Input methods

void VRKeyboardImpl::ActiveEnglish() { SwitchTo(_enKeyboard, _zhKeyboard, SupportedInputMethod::ENGLISH); }

void VRKeyboardImpl::ActivePinyin() { SwitchTo(_zhKeyboard, _enKeyboard, SupportedInputMethod::PINYIN); }

void VRKeyboardImpl::SwitchTo(AbstractKeyboard& next, AbstractKeyboard& previous,
                              SupportedInputMethod method) {
    previous.SetActive(false);
    next.SetActive(true);
    next.SetInputField(_inputField.Get());

    _imType = method;
    _currentActiveKeyboard = &next;
    KeyboardEventListeners::IMSwitchListeners.Raise(method);
}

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
    _currentActiveKeyboard->SetInputField(inputField);
}

IVrInputField* VRKeyboardImpl::GetInputField() const {
    return _currentActiveKeyboard ? _currentActiveKeyboard->GetInputField() : nullptr;
}

bool VRKeyboardImpl::IsActive() const {
    return _currentActiveKeyboard && _currentActiveKeyboard->IsActive() &&
           _keyboardController.IsKeyboardVisible();
}

void VRKeyboardImpl::SetActive(bool active) {
    if (!_currentActiveKeyboard) return;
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
    if (takesNoInput) SetActive(false);
}

// --- Typing

void VRKeyboardImpl::ProcessKeyDown(KeyCode code, char32_t c, uint32_t modifiers) {
    if (!_currentActiveKeyboard) return;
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

void VRKeyboardImpl::FinishInput(FinishAction action) {
    if (!_currentActiveKeyboard) return;

    // First send the pinyin letters that the user hasn't turned into words yet, so that the text for
    // OnEndInput contains them.
    if (_zhKeyboard.IsComposing()) _zhKeyboard.FlushBuffer();

    const engine::Ref<IVrInputField> finished = _inputField;
    if (finished) _keyboardController.OnEndEdit(finished->TextValue());

    // A handler of OnEndInput may have activated another field. That one has to stay active, so finish only
    // the old field, and not the input of the keyboard.
    const bool wasReplaced = finished && _inputField != finished.Get();
    if (wasReplaced)
        finished->FinishInput();
    else
        _currentActiveKeyboard->FinishInput(action);

    // Handlers of FinishInput() may have activated another field, too. The user goes on typing there.
    const bool hasOtherField = _inputField && _inputField != finished.Get();
    if (action == FinishAction::Done && !hasOtherField) SetActive(false);
}

}  // namespace Telvo::VR::IME::Keyboard
