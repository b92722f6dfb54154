#include "client/ui/keyboard/VRKeyboard.h"

#include "client/player/rig/Player.h"
#include "client/ui/Headset.h"
#include "client/ui/UIManager.h"
#include "client/ui/keyboard/editing/AbstractInputField.h"
#include "client/ui/keyboard/input/InputMethod.h"
#include "client/ui/keyboard/keys/IMSwitch.h"

namespace Telvo::VR::IME::Keyboard {

void VRKeyboard::OnCreated() {
    const bool hasOtherKeyboard = Instance && Instance != this;
    if (hasOtherKeyboard) {
        engine::LogError("VRKeyboard already exists.");
        Owner().Destroy();
        return;
    }
    Instance = this;
    // The keys and the text fields find the keyboard here.
    SimpleKey::Keyboard = this;
    AbstractInputField::Keyboard = this;
    Impl = std::make_unique<VRKeyboardImpl>(*this, _candidatePager.Get(), _imType);
}

void VRKeyboard::OnFrame() {
    UpdateInputMethod();
    Impl->Update();
}

/// Switches to Chinese when the input method's engine has started, and to English while it isn't running.
void VRKeyboard::UpdateInputMethod() {
    // `_imType` is set in the keyboard's template. Only a keyboard for Chinese needs the engine.
    if (_imType != SupportedInputMethod::PINYIN) return;

    const bool isReady = InputMethod::IsReady();
    // `m_wasEngineReady` is empty in the first frame, so that frame always goes on.
    if (m_wasEngineReady == isReady) return;
    m_wasEngineReady = isReady;

    if (isReady) {
        Impl->ActivePinyin();
        if (_ImSwitchKey) _ImSwitchKey->EnableKey();
    } else {
        Impl->ActiveEnglish();
        if (_ImSwitchKey) _ImSwitchKey->DisableKey();
    }
}

bool VRKeyboard::IsKeyboardVisible() const { return _keyboardCanvas && _keyboardCanvas->ActiveInHierarchy(); }

/// Shows the keyboard in front of the user.
void VRKeyboard::OnKeyboardShow() {
    if (_keyboardCanvas) _keyboardCanvas->SetActive(true);
    // The user has turned to the text field, so place the keyboard in front of them again.
    const auto head = APPFramework::InputSDK::Player::Instance()->hmdTransform();
    if (head) Zuzi::QEL::UI::headset::PlaceKeyboard(*head, Zuzi::QEL::UI::UIManager::UI_FAR);
    OnShow.Raise();
}

void VRKeyboard::OnKeyboardHide() {
    if (_keyboardCanvas) _keyboardCanvas->SetActive(false);
    OnHide.Raise();
}

}  // namespace Telvo::VR::IME::Keyboard
