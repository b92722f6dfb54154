#include "client/ui/keyboard/EnKeyboard.h"

#include "engine/base/Text.h"

namespace Telvo::VR::IME::Keyboard {

/// Sends the key to the text field. Caps lock isn't sent, because it only changes the keyboard.
void EnKeyboard::ProcessKeyDown(engine::ui::KeyCode code, char32_t c, uint32_t modifiers) {
    if (!TakesKeys()) return;
    if (code == engine::ui::KeyCode::CapsLock)
        SetCapsLock(!IsCapsLock());
    else
        KeyPressEvent(code, c, modifiers);
}

void EnKeyboard::InputSequence(const std::string& input) {
    if (IsActive()) TypeCharacters(engine::ToCodePoints(input));
}

}  // namespace Telvo::VR::IME::Keyboard
