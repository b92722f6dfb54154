#pragma once

#include <string>

namespace Telvo::VR::IME::Keyboard {

/// What the keyboard's logic needs of the object that the user sees.
class IKeyboardController {
public:
    virtual ~IKeyboardController() = default;
    virtual void OnKeyboardShow() = 0;
    virtual void OnKeyboardHide() = 0;
    virtual void OnEndEdit(const std::string& text) = 0;
    virtual bool IsKeyboardVisible() const = 0;
};

}  // namespace Telvo::VR::IME::Keyboard
