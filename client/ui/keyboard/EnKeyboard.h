#pragma once

#include "client/ui/keyboard/AbstractKeyboard.h"

namespace Telvo::VR::IME::Keyboard {

/// The input method for English. Sends everything directly to the text field.
class EnKeyboard : public AbstractKeyboard {
public:
    void ProcessKeyDown(engine::ui::KeyCode code, char32_t c, uint32_t modifiers) override;
    void InputSequence(const std::string& input) override;
    SupportedInputMethod GetCurrentInputMethod() const override { return SupportedInputMethod::ENGLISH; }
};

}  // namespace Telvo::VR::IME::Keyboard
