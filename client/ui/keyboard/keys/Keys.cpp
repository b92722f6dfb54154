#include "client/ui/keyboard/keys/Keys.h"

#include <unicode/locid.h>
#include <unicode/unistr.h>

#include "client/ui/keyboard/VRKeyboard.h"

namespace Telvo::VR::IME::Keyboard {

void AlphaKey::OnCreated() {
    SimpleKey::OnCreated();
    KeyboardEventListeners::ICapsLockListeners += {this, &ICapsLockListener::OnCapsLock};
}

void AlphaKey::OnCapsLock(bool on) {
    if (!_text) return;
    // The same letters on every device, whatever its language.
    const icu::Locale& anywhere = icu::Locale::getRoot();
    icu::UnicodeString label = icu::UnicodeString::fromUTF8(_text->Text());
    std::string changed;
    (on ? label.toUpper(anywhere) : label.toLower(anywhere)).toUTF8String(changed);
    _text->SetText(changed);
}

void CapsLock::OnCreated() {
    SimpleKey::OnCreated();
    KeyboardEventListeners::ICapsLockListeners += {this, &ICapsLockListener::OnCapsLock};
}

void CapsLock::OnCapsLock(bool on) {
    m_on = on;
    ShowColour(RestColour());
}

void ChSeperator::OnCreated() {
    SimpleKey::OnCreated();
    KeyboardEventListeners::IMSwitchListeners += {this, &IIMSwitchListener::OnIMSwitch};
    OnIMSwitch(CurrentMethod());
}

void ChSeperator::OnIMSwitch(SupportedInputMethod method) {
    if (method != SupportedInputMethod::NONE) Owner().SetActive(method == SupportedInputMethod::PINYIN);
}

engine::ui::KeyCode ReturnKey::GetKeyCode() const {
    // Fields take a line break as a character only; the key itself means nothing to them.
    const bool composing = VRKeyboard::Instance && VRKeyboard::Instance->IsComposing();
    return composing ? engine::ui::KeyCode::Return : engine::ui::KeyCode::None;
}

}  // namespace Telvo::VR::IME::Keyboard
