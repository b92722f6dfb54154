#pragma once

#include <string>

namespace Telvo::VR::IME::Keyboard {

/// Interface through which the keyboard's logic shows and hides the visible keyboard. Implemented by
/// VRKeyboard.
class IKeyboardController {
public:
    virtual ~IKeyboardController() = default;
    /// Despite their names, the next two functions show and hide the keyboard themselves.
    virtual void OnKeyboardShow() = 0;
    virtual void OnKeyboardHide() = 0;
    virtual void OnEndEdit(const std::string& text) = 0;
    virtual bool IsKeyboardVisible() const = 0;
};

}  // namespace Telvo::VR::IME::Keyboard
