#include "client/ui/keyboard/keys/Keys.h"

#include <unicode/locid.h>
#include <unicode/unistr.h>

#include "client/ui/keyboard/VRKeyboard.h"

namespace Telvo::VR::IME::Keyboard {

void AlphaKey::OnCreated() {
    SimpleKey::OnCreated();
    KeyboardEventListeners::ICapsLockListeners += {this, &ICapsLockListener::OnCapsLock};
}

/// Shows the letter on the key in upper or lower case. The key types what its label shows.
void AlphaKey::OnCapsLock(bool on) {
    if (!_text) return;

    // Use the root locale, so that the keys show the same letters on every device, whatever its language.
    const icu::Locale& locale = icu::Locale::getRoot();
    icu::UnicodeString label = icu::UnicodeString::fromUTF8(_text->Text());
    if (on)
        label.toUpper(locale);
    else
        label.toLower(locale);

    std::string changed;
    label.toUTF8String(changed);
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
    // For a new line, send only '\n', because text fields ignore the key code Return. While the user is
    // composing a Chinese word, that code tells the pinyin keyboard to type the letters as they are.
    const bool composing = VRKeyboard::Instance && VRKeyboard::Instance->IsComposing();
    return composing ? engine::ui::KeyCode::Return : engine::ui::KeyCode::None;
}

}  // namespace Telvo::VR::IME::Keyboard
