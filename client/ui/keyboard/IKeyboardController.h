#pragma once

#include <string>

namespace Telvo::VR::IME::Keyboard {

/// Interface through which the keyboard's logic shows and hides the visible keyboard. Implemented by
/// VRKeyboard.
class IKeyboardController {
public:
    virtual ~IKeyboardController() = default;
    virtual void OnKeyboardShow() = 0;
    virtual void OnKeyboardHide() = 0;
    virtual void OnEndEdit(const std::string& text) = 0;
    virtual bool IsKeyboardVisible() const = 0;
};

}  // namespace Telvo::VR::IME::Keyboard
